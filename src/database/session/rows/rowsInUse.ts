import type { SessionStores } from '../session';

/**
 * Why a row stays where it is: values change, new rows come and deleted ones go at once, but while somebody works in a view,
 * no other row moves or goes. Somebody works in it while a pointer is down, a list of choices is open beside a value, or they
 * go from value to value, by keys or presses. The newest order waits, and is taken whole when that ends: after Escape, or
 * when they press or write elsewhere.
 */
export interface RowsInUse {
  /** The row that somebody works in. */
  findId(): string | undefined;
  /** The row that somebody writes in, or chooses a value for. */
  findWrittenId(): string | undefined;
  /** Whether the rows must stay where they are. */
  isHeld(): boolean;
  /** Whether a pointer is down. It would miss what it is about to press, so that nothing new may come either. */
  isPressed(): boolean;
  /** A new row counts as typed in from the start, and until the focus has left it and what adds the next one. */
  begin(rowId: string): void;
  /** Does this once the rows may move: now, or later, and then once. */
  whenFree(work: () => void): void;
  /** The same, once no pointer is down. */
  whenLifted(work: () => void): void;
  /** The same, once nobody writes in this row. */
  whenLeft(rowId: string, work: () => void): void;
  /** Follows what is pressed and where the focus goes, until the returned function is called. */
  watch(): () => void;
}

/** Lists of choices and dialogs edit a value without having the focus in its row. */
const OPEN_EDITOR = '[data-row-id] [data-property-id] [aria-haspopup][aria-expanded="true"]';

/** The buttons that add a row, and the form in which a board names a new card. They stand for the row that was added last. */
const ADDS_ROW = '[data-adds-row], [data-column-id] form';

export function createRowsInUse({ rows, edit }: Pick<SessionStores, 'rows' | 'edit'>): RowsInUse {
  /** What is to be done, and whether it may be. */
  const waiting = new Map<() => void, () => boolean>();
  /** The row that was last pressed or typed in, or that the keys have led to from there. */
  let touchedId: string | undefined;
  let isPressed = false;

  function idOf(element: EventTarget | null): string | undefined {
    if (!(element instanceof Element)) return undefined;
    const row = element.closest<HTMLElement>('[data-row-id]');
    const id = row ? row.dataset.rowId : element.closest(ADDS_ROW) && edit.getState().addedId;
    return id && rows.getState().rows.has(id) ? id : undefined;
  }

  const findOpenId = () => edit.getState().draft?.rowId ?? idOf(document.querySelector(OPEN_EDITOR));

  function findId(): string | undefined {
    // Whoever has gone to another window looks on here.
    const focusedId = edit.getState().cell?.rowId ?? (document.hasFocus() ? idOf(document.activeElement) : undefined);
    return findOpenId() ?? (focusedId === touchedId ? focusedId : undefined);
  }

  const findWrittenId = () => edit.getState().cell?.rowId ?? findOpenId();

  const isHeld = () => isPressed || findId() !== undefined;

  function release(): void {
    for (const [work, isReady] of [...waiting]) {
      if (!isReady()) continue;
      waiting.delete(work);
      work();
    }
  }

  const doWhen = (isReady: () => boolean) => (work: () => void) => {
    if (isReady()) work();
    else waiting.set(work, isReady);
  };

  return {
    findId,
    findWrittenId,
    isHeld,
    isPressed: () => isPressed,

    begin(rowId) {
      touchedId = rowId;
    },

    whenFree: doWhen(() => !isHeld()),
    whenLifted: doWhen(() => !isPressed),
    whenLeft: (rowId, work) => doWhen(() => !isPressed && findWrittenId() !== rowId)(work),

    watch() {
      let timer: ReturnType<typeof setTimeout> | undefined;
      // While the focus moves on, it is nowhere, and a press has its effect after the pointer is up.
      const releaseSoon = () => {
        clearTimeout(timer);
        timer = setTimeout(release);
      };
      const touch = (event: Event) => {
        const { type, target } = event;
        isPressed ||= type === 'pointerdown';
        const isLeaving = event instanceof KeyboardEvent && event.key === 'Escape';
        // A press in a list of choices belongs to the row beside it.
        touchedId = isLeaving ? undefined : (idOf(target) ?? (touchedId && findOpenId()));
        if (isLeaving) releaseSoon();
      };
      const follow = ({ target }: Event) => {
        touchedId &&= idOf(target) ?? touchedId;
        releaseSoon();
      };
      const lift = (event: Event) => {
        // The click of a finger follows some time after it was lifted, unless it has dragged something: that takes the pointer.
        const isFinger = event instanceof PointerEvent && event.pointerType === 'touch';
        if (isFinger && event.type === 'pointerup' && event.target !== document.body) return;
        isPressed = false;
        releaseSoon();
      };
      // Of a scrollbar and of its own lists, the browser tells that they are pressed, but not that they are let go.
      const noticeLift = (event: Event) => {
        if (isPressed && event instanceof PointerEvent && event.buttons === 0) lift(event);
      };
      const ended = new AbortController();
      const on = (listener: (event: Event) => void, ...types: string[]) => {
        for (const type of types) document.addEventListener(type, listener, { capture: true, signal: ended.signal });
      };
      on(touch, 'pointerdown', 'keydown');
      on(lift, 'pointerup', 'pointercancel', 'contextmenu', 'click');
      on(noticeLift, 'pointermove');
      on(follow, 'focusin');
      on(releaseSoon, 'focusout');
      const stopWatchingEdit = edit.subscribe(releaseSoon);
      return () => {
        clearTimeout(timer);
        ended.abort();
        stopWatchingEdit();
      };
    },
  };
}
