import { deployment } from '../deployment';

export const QUICK_TASK_PATH = '/quick-task';
const OPEN_QUICK_TASK_EVENT = 'talvoMindraOpenQuickTask';

/** How the quick-task dialog starts. */
export interface QuickTaskLaunch {
  text: string;
  /** Starts dictation at once. */
  listen: boolean;
  /** Shows the parsed preview at once. */
  autoPreview: boolean;
}

declare global {
  interface WindowEventMap {
    talvoMindraOpenQuickTask: CustomEvent<QuickTaskLaunch>;
  }
}

/** The launch that a path such as `/quick-task?text=Buy%20milk` asks for; null for any other path. */
export function parseQuickTaskUrl(path: string): QuickTaskLaunch | null {
  const text = path.trim();
  if (!text.startsWith(QUICK_TASK_PATH) || !URL.canParse(text, deployment.webOrigin)) return null;
  const query = new URL(text, deployment.webOrigin).searchParams;
  const isOn = (key: string) => ['1', 'true'].includes(query.get(key) ?? '');
  return { text: query.get('text') ?? '', listen: isOn('listen'), autoPreview: isOn('preview') };
}

/** A link that starts the app arrives before the workspace, or even the sign-in, is on screen. */
let waitingLaunch: QuickTaskLaunch | null = null;

export function dispatchOpenQuickTask({ text = '', listen = false, autoPreview = false }: Partial<QuickTaskLaunch>) {
  waitingLaunch = { text, listen, autoPreview };
  window.dispatchEvent(new CustomEvent(OPEN_QUICK_TASK_EVENT, { detail: waitingLaunch }));
}

/** Reports each launch, beginning with one that nobody has taken yet. Returns its remover. */
export function onOpenQuickTask(open: (launch: Partial<QuickTaskLaunch>) => void): () => void {
  const take = (launch: Partial<QuickTaskLaunch>) => {
    waitingLaunch = null;
    open(launch);
  };
  const onEvent = ({ detail }: CustomEvent<QuickTaskLaunch>) => take(detail ?? {});
  window.addEventListener(OPEN_QUICK_TASK_EVENT, onEvent);
  if (waitingLaunch) take(waitingLaunch);
  return () => window.removeEventListener(OPEN_QUICK_TASK_EVENT, onEvent);
}
