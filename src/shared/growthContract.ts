/** The business events this app may record, and how the growth figures are made of them. */
export const GROWTH_EVENTS = {
  LANDING_PAGE_VIEW: 'landing_page_view',
  SIGNUP_CLICK: 'signup_click',
  SIGNUP_COMPLETE: 'signup_complete',
  WORKSPACE_CREATED: 'workspace_created',
  SOURCE_IMPORT_SUCCESS: 'source_import_success',
  USEFUL_RETRIEVAL: 'useful_retrieval',
  REPEAT_RETRIEVAL: 'repeat_retrieval',
} as const;

/**
 * The union of the event strings, derived from the values above, so a new entry there widens this
 * type and the check below together.
 */
export type GrowthEvent = (typeof GROWTH_EVENTS)[keyof typeof GROWTH_EVENTS];

/**
 * The event names come from GROWTH_EVENTS, so a string changed there carries over to the
 * requirements, the denominator and the keys of `producers`.
 */
export const GROWTH_CONTRACT = {
  version: 'growth_contract.v1',
  numerator: 'activated_user',
  activationRequirements: [GROWTH_EVENTS.USEFUL_RETRIEVAL, GROWTH_EVENTS.REPEAT_RETRIEVAL],
  denominator: GROWTH_EVENTS.SOURCE_IMPORT_SUCCESS,
  windowDays: 7,
  repeatEvent: GROWTH_EVENTS.REPEAT_RETRIEVAL,
  repeatExcludesSameSession: true,
  anonymousAcquisitionAllowed: false,
  producers: {
    [GROWTH_EVENTS.SOURCE_IMPORT_SUCCESS]: 'backend/import/ImportManager',
    [GROWTH_EVENTS.USEFUL_RETRIEVAL]: 'components/NavigationHeader/UniversalSearch',
    [GROWTH_EVENTS.REPEAT_RETRIEVAL]: 'components/NavigationHeader/UniversalSearch',
  },
} as const;

/**
 * Typed as plain strings, so that `has` takes any string.
 */
const accepted: ReadonlySet<string> = new Set(Object.values(GROWTH_EVENTS));

/**
 * Compares the values, not the keys: 'signup_click' passes, 'SIGNUP_CLICK' does not.
 */
export const isGrowthEvent = (type: string): type is GrowthEvent => accepted.has(type);
