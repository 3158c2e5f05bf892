export { FilterPopover } from './FilterPopover';
export { FilterValueEditor } from './FilterValueEditor';
export {
  conditionsOfRule,
  countFilterRules,
  defaultFilterValue,
  getFilterConditions,
  normalizeFilterRule,
  propertyOptions,
} from './filterRules';
