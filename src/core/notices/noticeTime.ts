const SIGNS = ['keydown', 'pointerdown', 'pointermove', 'wheel', 'focusin'];

/**
 * Ends a notice that offers something to press. Its time begins with the next key, press or movement, as nobody may be there
 * yet, and anew after it had the pointer or the focus.
 */
export function endOnceSeen(notice: HTMLElement, milliseconds: number, end: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const onSign = () => {
    const isHeld = notice.contains(document.activeElement) || notice.matches(':hover');
    if (!isHeld) timer ??= setTimeout(end, milliseconds);
    else {
      clearTimeout(timer);
      timer = undefined;
    }
  };
  const signs = new AbortController();
  for (const type of SIGNS) {
    document.addEventListener(type, onSign, { capture: true, passive: true, signal: signs.signal });
  }
  return () => {
    signs.abort();
    clearTimeout(timer);
  };
}
