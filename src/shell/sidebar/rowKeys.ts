/*
 * Moves the focus between page links in the order they are drawn, and opens or closes rows by
 * clicking their toggles.
 */
import type { KeyboardEvent } from 'react';

const rowOf = (element: Element | undefined) => element?.closest<HTMLElement>('[data-row]') ?? null;
const depthOf = (element: Element | undefined) => Number(rowOf(element)?.dataset.depth ?? 0);

/** Arrow keys on a page of the sidebar: up and down lead to the next one, right opens its children, left closes them. */
export function handleRowKeys(event: KeyboardEvent<HTMLElement>): void {
  const { key, target, currentTarget } = event;
  if (!(target instanceof HTMLElement) || !target.matches('[data-row-link]')) return;
  if (!['ArrowDown', 'ArrowUp', 'ArrowLeft', 'ArrowRight'].includes(key)) return;
  event.preventDefault();
  const links = [...currentTarget.querySelectorAll<HTMLElement>('[data-row-link]')];
  const at = links.indexOf(target);
  if (key === 'ArrowDown' || key === 'ArrowUp') {
    // Past either end there is no link, so the focus stays.
    links[at + (key === 'ArrowDown' ? 1 : -1)]?.focus();
    return;
  }
  const toggle = rowOf(target)?.querySelector<HTMLElement>('[data-toggle]');
  const isExpanded = toggle?.getAttribute('aria-expanded') === 'true';
  // Clicks only if that changes the state. Otherwise Right goes to the first child, which is the
  // next link, and Left to the nearest shallower link above: with depths 0, 1, 2, 1, the last
  // leads to the first.
  if (toggle && isExpanded === (key === 'ArrowLeft')) toggle.click();
  else if (key === 'ArrowRight' && isExpanded) links[at + 1]?.focus();
  else if (key === 'ArrowLeft') links.findLast((link, index) => index < at && depthOf(link) < depthOf(target))?.focus();
}
