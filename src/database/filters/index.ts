export { FilterPopover } from './FilterPopover';
export { FilterValueEditor } from './FilterValueEditor';
export {
  countFilterRules,
  defaultFilterValue,
  getFilterConditions,
  normalizeFilterRule,
  propertyOptions,
} from './filterRules';
