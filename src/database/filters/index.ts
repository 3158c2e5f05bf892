export { FilterPopover } from './FilterPopover';
export { FilterValueEditor } from './FilterValueEditor';
export {
  countFilterRules,
  defaultFilterValue,
  getFilterConditions,
  normalizeFilterQuery,
  normalizeFilterRule,
  propertyOptions,
} from './filterRules';
