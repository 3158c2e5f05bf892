/**
 * Climbs from the parent, so the element itself never counts, to the nearest vertical scroller,
 * else the root element.
 */
export function scrollParentOf(element: Element): HTMLElement {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    const { overflowY } = getComputedStyle(parent);
    // The table's own frame scrolls sideways only.
    if ((overflowY === 'auto' || overflowY === 'scroll') && parent.dataset.tableFrame === undefined) return parent;
  }
  return document.documentElement;
}
