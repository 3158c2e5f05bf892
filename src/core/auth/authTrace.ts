import { mobileShell } from '../../platform/mobile';
import { mobilePlatform } from '../../platform/shells';
import type { JsonRecord } from '../../shared/json';
import { localStore, tabStore } from '../safeStorage';

const DEBUG_KEY = 'talvomindra:auth-debug';
const SECRET_KEY =
  /secret|password|codeverifier|authtoken|idtoken|refreshtoken|accesstoken|pkce|(^|_)((access|refresh|id)_?)?token$/i;

function redact(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(redact);
  if (typeof value !== 'object' || value === null) return value;
  return redactSecrets(value);
}

/** A copy with every token, secret, password and verifier left out. */
function redactSecrets(detail: object): JsonRecord {
  return Object.fromEntries(
    Object.entries(detail).map(([key, value]) => [key, SECRET_KEY.test(key) ? '[redacted]' : redact(value)]),
  );
}

/** Writes one line about signing in for whoever looks into a problem; nothing unless debugging is switched on. */
export function authTrace(message: string, detail?: object): void {
  const debugging = [localStore, tabStore].some((store) => store.getText(DEBUG_KEY) === 'true');
  const onAndroid = mobilePlatform() === 'android';
  if (!debugging && !onAndroid) return;
  const safe = detail && redactSecrets(detail);
  if (debugging) console.debug(`[TalvoMindra Auth] ${message}${safe ? ` ${JSON.stringify(safe)}` : ''}`);
  if (onAndroid) {
    mobileShell()
      .then((shell) => shell.traceAuth(message, safe ?? {}))
      .catch(() => {});
  }
}
