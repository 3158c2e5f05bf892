export { AddPropertyMenu } from './AddPropertyMenu';
export { CalculationCell } from './CalculationCell';
export { ColumnHeaderMenu } from './ColumnHeaderMenu';
export { FloatingMenu } from './FloatingMenu';
export { MenuItem } from './MenuItem';
export { PropertiesPanel } from './PropertiesPanel';
export { PropertyTypeMenu } from './PropertyTypeMenu';
