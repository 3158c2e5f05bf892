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

export function dispatchOpenQuickTask({ text = '', listen = false, autoPreview = false }: Partial<QuickTaskLaunch>) {
  window.dispatchEvent(new CustomEvent(OPEN_QUICK_TASK_EVENT, { detail: { text, listen, autoPreview } }));
}
