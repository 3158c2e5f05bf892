/*
 * Wraps seven console methods so that calls which look like noise are dropped before they print.
 * Logs and groups are checked argument by argument against texts, patterns and shapes, while
 * warnings and errors are dropped only for two repeated messages. Installing saves the methods
 * that the console holds at that moment, and calls that pass go on to those. The console also gets
 * two switches, one that puts the saved methods back and one that installs the filter again.
 */
import { escapeRegExp } from '../../../shared/escape';

/** Diagnostics that drown everything else: any output that contains one of these is dropped. */
const NOISE_TEXTS = [
  'Download the React DevTools',
  'react-devtools',
  'React app is running',
  '[vite]',
  'HMR',
  'WDS',
  '[DEBUG]',
  '[TRACE]',
  '[TalvoMindra Auth] Native deep link router registered',
  '[TalvoMindra Auth] AppRouter shell state',
  '[Frontend Models] API base URL =',
  '[NotionWorkspace] Database row clicked:',
  '[ProtectedRoutes] Realtime platform change received:',
  '[NotionPage] INIT icon state:',
  '[NotionPage] queuePageUpdate called:',
  '[NotionPage] Calling onSaveSuccess with:',
  'Processing model',
  'Including model:',
  'Model ',
  'ObjectIncluding model:',
  'ObjectModel',
  'openrouter)',
  'groq)',
  'anthropic)',
  'openai)',
  'playai-tts-arabic',
  'whisper-large-v3',
  ':free',
  ':thinking',
  'PagePropertiesPanel',
  '[PageService]',
  '[NotionDatabase]',
  '[useDatabaseInitialization]',
  '[ViewManagement]',
  '[loadProperties]',
  '[loadRows]',
  'DatabaseCell',
  'No changes detected in user properties',
  'Authenticated user ID:',
  '[COVER-DEBUG]',
  'CoverDisplay render:',
  'setSelectedPage selectedPage:',
  'init selectedPage:',
  '📋 Page changed:',
  '🔍 Page metadata structure debug:',
  '📋 Dependencies:',
  '✅ Merged properties (updated):',
  '📋 Inputs:',
  '📄 Page metadata properties:',
  '🎯 PropertyValueDisplay - rendering property:',
  '[handlePageUpdate] Received invalid page data',
  'COVER POSITION DEBUG',
  'fetch',
  'API call',
  'Request:',
  'Response:',
  'Loading',
  'Loaded',
  'setState',
  'useEffect',
  'useCallback',
  'useMemo',
  'Context update',
  'Provider',
  'render',
  'Render',
  'Component',
  'Props:',
  'State:',
  'TalvoDocsHome',
  'openPage',
  'Navigating directly to',
  'Fetched pages',
  'openPage completed',
  'No changes detected',
  'Skipping state update',
  'Skipping update',
  'Skipping render',
  'console.log',
  'console.debug',
  'console.info',
];

/**
 * These are sources of regular expressions and are not escaped, so a backslash is written twice.
 */
const NOISE_PATTERNS = [
  'Model \\d+',
  'Processing model \\d+:',
  'Including model: .* \\(.*\\)',
  'qwen/qwen\\d+',
  'deepseek/deepseek',
  'mistralai/mistral',
  'google/gemini',
  'x-ai/grok',
  'anthropic/claude',
  'openai/o\\d+',
  'microsoft/phi',
  'moonshotai/kimi',
  'tencent/hunyuan',
  'baidu/ernie',
  'sarvamai/sarvam',
  'thedrummer/',
  'arcee-ai/',
  'inception/',
  'morph/morph',
  'minimax/minimax',
  'bytedance/',
  'switchpoint/',
  'thudm/glm',
  'cognitivecomputations/',
  'tngtech/',
  'nousresearch/',
  'opengvlab/',
  'z-ai/glm',
  '[\\u{1F300}-\\u{1F9FF}]',
];

/**
 * Matches anywhere in a text and minds capitals: "Loading" is noise, "loading" is not. The u flag
 * makes the emoji range work, and also makes a needless escape in any entry throw as soon as the
 * module loads.
 */
const NOISE = new RegExp([...NOISE_TEXTS.map(escapeRegExp), ...NOISE_PATTERNS].join('|'), 'u');

/**
 * Compared with the whole text, not searched for within it.
 */
const BARE_WORDS = ['Object', 'Array', 'undefined', 'null'];
const NOISY_START = /^(Processing model|Model \d+|Including model:|ObjectModel|ObjectIncluding)/;
const PROVIDER_END = /\((openrouter|groq|anthropic|openai)\)$/;
/**
 * The whole text must have this shape: "vendor/some-model:1b (host)" has it, a text with capitals
 * or a second slash does not.
 */
const MODEL_ID = /^[a-z-]+\/[a-z0-9\-.:]+(\s+\([a-z]+\))?$/;
/**
 * For noise that is spread over arguments: log('Model', 1234, { id: 1 }) passes one by one, but
 * joined it reads "Model 1234 [object Object]".
 */
const JOINED_NOISE = /Processing model|Including model:|ObjectModel|Model \d+.*Object/;
const REPEATED_WARNINGS = /No changes detected|Skipping state update/;

function textOf(detail: unknown): string {
  if (typeof detail === 'string') return detail;
  try {
    // For undefined or a function, stringify returns undefined instead of a text.
    return JSON.stringify(detail) ?? String(detail);
  } catch (error) {
    // A bigint makes stringify throw as well, and is written out by String.
    return error instanceof Error && error.message.includes('circular') ? '[Circular Object]' : String(detail);
  }
}

function isConsoleNoise(detail: unknown): boolean {
  // Without this, a logged 0 would be dropped as a text of fewer than three characters. A 42 is
  // dropped, and the whole call with it.
  if (!detail) return false;
  const text = textOf(detail);
  return (
    text.length < 3 ||
    BARE_WORDS.includes(text) ||
    NOISY_START.test(text) ||
    PROVIDER_END.test(text) ||
    MODEL_ID.test(text) ||
    NOISE.test(text)
  );
}

const isNoisyLog = (details: unknown[]) =>
  details.some(isConsoleNoise) || JOINED_NOISE.test(details.map(String).join(' '));
const isNoisyGroup = (details: unknown[]) => details.some(isConsoleNoise);
/**
 * Far narrower than for logs, or an error such as "Loading failed" would vanish because of its
 * first word.
 */
const isNoisyWarning = (details: unknown[]) =>
  details.some((detail) => typeof detail === 'string' && REPEATED_WARNINGS.test(detail));

const FILTERS = {
  log: isNoisyLog,
  debug: isNoisyLog,
  info: isNoisyLog,
  warn: isNoisyWarning,
  error: isNoisyWarning,
  group: isNoisyGroup,
  groupCollapsed: isNoisyGroup,
} as const;

declare global {
  interface Console {
    disableFiltering?: () => void;
    enableFiltering?: () => void;
  }
}

/** Keeps the console readable; `console.disableFiltering()` shows everything again. */
export function installConsoleNoiseFilter(): void {
  const names = ['log', 'debug', 'info', 'warn', 'error', 'group', 'groupCollapsed'] as const;
  // Taken before the loop below replaces the methods.
  const saved = Object.fromEntries(names.map((name) => [name, console[name]])) as Pick<Console, (typeof names)[number]>;

  for (const name of names) {
    const isNoisy = FILTERS[name];
    console[name] = (...details: unknown[]) => {
      // A check can throw, as String does for an object without a prototype. The call is then
      // printed all the same.
      try {
        if (isNoisy(details)) return;
      } catch (error) {
        // The saved method, since console.error may be filtered by now.
        saved.error.call(console, 'Error in console filter:', error);
      }
      saved[name].apply(console, details);
    };
  }
  console.disableFiltering = () => Object.assign(console, saved);
  // Switch the filter off before switching it on again: an installation takes whatever the console
  // holds for the methods to go back to.
  console.enableFiltering = installConsoleNoiseFilter;
}
