/**
 * While somebody writes Japanese, Chinese or Korean, Enter confirms a word, and Escape and the arrows choose one: such a
 * key is meant for the input method alone, and nobody else may take it for a command. Some browsers end the composition
 * before they report the key that confirms it, and only its code still tells.
 */
function keepFromOthers(event: KeyboardEvent): void {
  // Phones announce every key like this, also outside of a word.
  const isUnknown = event.key === 'Unidentified' && !event.isComposing;
  if ((event.isComposing || event.keyCode === 229) && !isUnknown) event.stopImmediatePropagation();
}

/** Call it before anything else listens for keys. */
export function leaveKeysToInputMethods(): void {
  window.addEventListener('keydown', keepFromOthers, true);
}
