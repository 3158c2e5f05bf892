import {
  type ComponentType,
  createContext,
  createElement,
  type ReactNode,
  use,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useStore } from 'zustand';
import { onLoadDelayed } from '../../kit/lazyComponent';
import { registerAccountCache } from '../accountCaches';
import { Notices } from './Notices';
import { forgetOvertaken, overtakenEdits } from './overtakenEdits';
import { onSavedAgain } from './savedAgain';

export type NoticeType = 'error' | 'info' | 'success' | 'warning';

export interface NoticeAction {
  label: string;
  onClick: () => void;
}

export interface ShownText extends Omit<TextNotice, 'component'> {
  id: number;
  type: NoticeType;
}

export type Notice = ShownText | { id: number; render: (onClose: () => void) => ReactNode };

export interface TextNotice {
  component?: undefined;
  /** A bold line above the message. */
  title?: string;
  message: string;
  type?: NoticeType;
  /** Milliseconds until it goes by itself. With an action, they begin once somebody is there. */
  duration?: number;
  /** For work that is running: the notice goes when this settles, or earlier if it has a duration, too. */
  until?: Promise<unknown>;
  action?: NoticeAction;
}

/** A component shown in place of a text; it closes itself by calling `onClose`. */
export interface ComponentNotice<Props extends object> {
  component: ComponentType<Props & { onClose: () => void }>;
  props: Props;
}

export interface Notifications {
  /** A text goes by itself; a component stays until it is closed. */
  showNotification: <Props extends object = object>(notice: TextNotice | ComponentNotice<Props>) => void;
  hideNotification: (id: number) => void;
}

const NotificationContext = createContext<Notifications | null>(null);

const LOAD_DELAYED = 'There is no connection to the server. This opens as soon as there is one.';
const SAVED_AGAIN = 'Your changes are saved now.';
const DEFAULT_DURATION = 5000;

/** One notice for all edits that gave way to later ones. It stays until it is closed. */
const OVERTAKEN = { id: 0, type: 'info', title: 'Later changes were kept' } as const;
const OVERTAKEN_TEXT = 'This was edited here without a connection, and changed elsewhere since. What you did here:';

/** A notice that leads somewhere or follows some work is about one account's things. A plain text may explain a sign-out. */
const outlivesAccount = (notice: Notice) => 'message' in notice && !notice.action && !notice.until;

export function NotificationProvider({ children }: { children: ReactNode }) {
  const [notices, setNotices] = useState<Notice[]>([]);
  const lastId = useRef(0);

  const hideNotification = useCallback((id: number) => {
    setNotices((shown) => shown.filter((notice) => notice.id !== id));
  }, []);

  const value = useMemo<Notifications>(
    () => ({
      hideNotification,
      showNotification: (notice) => {
        lastId.current += 1;
        const id = lastId.current;
        if (notice.component) {
          const { component, props } = notice;
          const render = (onClose: () => void) => createElement(component, { ...props, onClose });
          setNotices((shown) => [...shown, { id, render }]);
          return;
        }
        const {
          title,
          message,
          type = 'error',
          until,
          duration = until ? undefined : DEFAULT_DURATION,
          action,
        } = notice;
        // Typing in a locked page reports every key. A notice with an action stays, as each acts on its own thing.
        const isRepeated = (other: Notice) =>
          'message' in other && !other.action && other.message === message && other.title === title;
        const added = { id, title, message, type, duration, action, until };
        setNotices((shown) => [...shown.filter((other) => !isRepeated(other)), added]);
      },
    }),
    [hideNotification],
  );

  useEffect(() => onLoadDelayed(() => value.showNotification({ type: 'warning', message: LOAD_DELAYED })), [value]);
  useEffect(() => onSavedAgain(() => value.showNotification({ type: 'success', message: SAVED_AGAIN })), [value]);
  useEffect(() => registerAccountCache(() => setNotices((shown) => shown.filter(outlivesAccount))), []);

  const overtaken = useStore(overtakenEdits);
  const message = [OVERTAKEN_TEXT, ...overtaken.values()].join('\n');
  return (
    <NotificationContext value={value}>
      {children}
      <Notices
        notices={overtaken.size > 0 ? [{ ...OVERTAKEN, message }, ...notices] : notices}
        onClose={(id) => (id === OVERTAKEN.id ? forgetOvertaken() : hideNotification(id))}
      />
    </NotificationContext>
  );
}

export function useNotification(): Notifications {
  const value = use(NotificationContext);
  if (!value) throw new Error('useNotification must be used within a NotificationProvider');
  return value;
}
