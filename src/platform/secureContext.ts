/** Why nothing can be recorded at this address, whatever the person allows; null where the browser can allow it. */
export const insecureAddressReason = (): string | null =>
  globalThis.isSecureContext === false
    ? 'Browsers allow the microphone, camera and screen only on https or localhost. Open TalvoMindra at such an address, then try again.'
    : null;
