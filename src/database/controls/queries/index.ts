export { FilterSortControls } from './FilterSortControls';
