/** For a press that has done its work, such as closing a list or dropping a card: nothing under it is clicked as well. */
export function endPress(): void {
  const done = new AbortController();
  const options = { capture: true, signal: done.signal };
  const ignore = (event: MouseEvent) => {
    // A key also clicks.
    if (event.detail === 0) return;
    event.preventDefault();
    event.stopPropagation();
  };
  for (const type of ['mousedown', 'click'] as const) document.addEventListener(type, ignore, options);
  window.addEventListener('pointerdown', () => done.abort(), options);
}
