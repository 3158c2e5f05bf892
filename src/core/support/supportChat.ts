/*
 * Loads the Chatwoot widget on demand and opens it so that a person can report an AI answer.
 * openReportAiContent waits for loadSupportChat, which returns at once when the widget is ready,
 * joins a load under way, or begins one through startLoad. A load puts the settings on window,
 * adds or reuses the script, boots the SDK and waits until the toggle function appears. Failures
 * travel as rejections up to openReportAiContent, which turns them into a notification and false.
 */
import { errorMessage } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { config, isSupportChatConfigured } from '../config';
import type { Notifications } from '../notices/NotificationProvider';

declare global {
  /** What the widget's script reads and defines. */
  interface Window {
    chatwootSettings?: Record<string, unknown>;
    chatwootSDK?: { run?: (options: { websiteToken: string; baseUrl: string }) => void };
    $chatwoot?: { toggle?: (state: 'open') => void };
  }
}

const SCRIPT_ID = 'talvo-chatwoot-sdk';
const READY_EVENT = 'chatwoot:ready';
const SUPPORT_CHAT_BRAND_COLOR = '#BC2026';
const SUPPORT_CHAT_READY_TIMEOUT_MS = 10_000;
const SUPPORT_CHAT_POLL_MS = 100;

const isSupportChatReady = () => typeof window.$chatwoot?.toggle === 'function';

function buildSupportChatCss(): string {
  const color = SUPPORT_CHAT_BRAND_COLOR;
  return `
    :root { --brandColor: ${color}; }
    .woot-widget-bubble, .woot-widget-bubble:hover, .woot-widget-bubble:focus, .woot-elements--main, .woot--button,
    .woot--background, .bg-brand-600, .bg-brand-500 { background: ${color} !important; border-color: ${color} !important; }
    .woot-widget-bubble svg { color: #FFFFFF !important; fill: currentColor !important; stroke: currentColor !important; }
    .text-brand-600 { color: ${color} !important; }`;
}

/**
 * Settings already on window are kept, but the keys listed here win over them.
 */
function applySupportChatSettings(): void {
  window.chatwootSettings = {
    ...window.chatwootSettings,
    position: 'right',
    locale: 'en',
    type: 'standard',
    darkMode: 'auto',
    brandColor: SUPPORT_CHAT_BRAND_COLOR,
    customCSS: buildSupportChatCss(),
    hideMessageBubble: true,
  };
}

function injectSupportChatScript(): HTMLScriptElement {
  const script = document.createElement('script');
  script.id = SCRIPT_ID;
  script.async = true;
  script.src = `${config.supportChatBaseUrl}/packs/js/sdk.js`;
  const first = document.querySelector('script');
  if (first) first.before(script);
  else document.head.append(script);
  return script;
}

function bootSupportChat(): void {
  window.chatwootSDK?.run?.({ websiteToken: config.supportChatWebsiteToken, baseUrl: config.supportChatBaseUrl });
}

/**
 * One attempt, ended by readiness, a script error, a failed boot or the timeout. The abort signal
 * ties the poll, the timer and the listeners together, so that either outcome releases them.
 */
function startLoad(timeoutMs: number): Promise<true> {
  const listening = new AbortController();
  const { signal } = listening;
  return new Promise<true>((resolve, reject) => {
    // The poll, the ready event and the boot may all come here; once the promise is settled,
    // further calls change nothing.
    const check = () => isSupportChatReady() && resolve(true);
    const start = () => {
      // An exception thrown inside the load listener would not reach the promise by itself, and
      // callers would wait for the timeout.
      try {
        bootSupportChat();
        check();
      } catch (error) {
        reject(new Error(`Support chat failed to start: ${errorMessage(error) || 'unknown error'}`));
      }
    };
    const poll = setInterval(check, SUPPORT_CHAT_POLL_MS);
    const timer = setTimeout(() => reject(new Error('Support chat did not become ready in time')), timeoutMs);
    signal.addEventListener('abort', () => {
      clearInterval(poll);
      clearTimeout(timer);
    });
    window.addEventListener(READY_EVENT, check, { signal });

    // Has to come before the script is added, because the script reads these settings from window.
    applySupportChatSettings();
    // A script that timed out without an error stays in the page, and the next attempt reuses it.
    const existing = document.getElementById(SCRIPT_ID);
    const script = existing ?? injectSupportChatScript();
    script.addEventListener('load', start, { signal });
    // Also after the wait has ended, so that the next attempt gets a fresh script.
    script.addEventListener('error', () => {
      script.remove();
      reject(new Error('Support chat failed to load'));
    });
    // A reused script may have fired its load event already, so waiting for that alone could hang.
    // If the SDK is not there yet, this boot does nothing and the load listener does it later.
    if (existing && !window.$chatwoot) start();
  }).finally(() => listening.abort());
}

let loading: Promise<true> | null = null;

/** Loads the widget on first use. Callers during a load share its outcome. */
export async function loadSupportChat({ timeoutMs = SUPPORT_CHAT_READY_TIMEOUT_MS } = {}): Promise<true> {
  if (typeof document === 'undefined' || !isSupportChatConfigured()) {
    throw new Error('Support chat is unavailable in this environment');
  }
  if (isSupportChatReady()) return true;
  // A caller who joins gets the running load's timeout, not its own. Clearing the variable on
  // failure too lets the next call try again; after success the readiness check above answers
  // instead.
  loading ??= startLoad(timeoutMs).finally(() => {
    loading = null;
  });
  return loading;
}

/** Opens the support chat for a report on an AI answer, and tells whether it opened. */
export async function openReportAiContent(showNotification: Notifications['showNotification']): Promise<boolean> {
  try {
    await loadSupportChat();
    // The load resolves to true and hands over no widget, so the toggle is looked up on window
    // again.
    if (!window.$chatwoot?.toggle) throw new Error('Support chat is not ready');
    window.$chatwoot.toggle('open');
  } catch (error) {
    logger.warn('Support chat could not open:', error);
    showNotification({
      message:
        'Support chat could not open. Check your connection, wait a moment, then choose Report AI content again. No report has been sent.',
    });
    return false;
  }
  showNotification({
    type: 'info',
    message:
      'Report AI content to support. Describe the problem and paste the response or attach a screenshot. Your report is sent when you send the support message.',
    duration: 12_000,
  });
  // True means that the chat was told to open, not that a report was sent.
  return true;
}
