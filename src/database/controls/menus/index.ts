export { AddPropertyMenu } from './AddPropertyMenu';
export { CalculationCell } from './CalculationCell';
export { ColumnHeaderMenu } from './ColumnHeaderMenu';
export { PropertiesPanel } from './PropertiesPanel';
export { PropertyTypeMenu } from './PropertyTypeMenu';
