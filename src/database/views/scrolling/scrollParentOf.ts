import { findScrollParent } from '../../../kit/edgeScroll';

/** The table's own frame scrolls sideways only. */
export const scrollParentOf = (element: Element): HTMLElement =>
  findScrollParent(element, ({ dataset }) => dataset.tableFrame === undefined);
