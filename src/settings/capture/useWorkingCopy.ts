import { dequal } from 'dequal';
import { useState } from 'react';

/** An editable copy of stored values; it starts over when those change. */
export function useWorkingCopy<Value extends object>(stored: Value) {
  const [source, setSource] = useState(stored);
  const [copy, setCopy] = useState(stored);
  if (!dequal(source, stored)) {
    setSource(stored);
    setCopy(stored);
  }
  return [copy, setCopy] as const;
}
