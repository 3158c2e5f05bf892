import { type CompositionEvent, type InputEvent, useRef } from 'react';
import { withDecimalPoint } from './numberText';

const WITH_THREE_DECIMALS = /^[+-]?[1-9]\d*\.\d{3}$/;
const WITH_DOT_IN_THOUSANDS = /^[+-]?[1-9]\d{0,2}\.\d{3}$/;

// A number field tells nobody where its caret is, but the browser writes there.
const insert = (text: string) => document.execCommand('insertText', false, text);
const remove = () => document.execCommand('delete');

/** Number fields use the language of the browser, and only their messages tell whether it writes 12.5 or 12,5. */
function takesComma(): boolean {
  const field = Object.assign(document.createElement('input'), { type: 'number', max: '0.5', value: '1' });
  return field.validationMessage.includes('0,5');
}

function replaceAll(field: HTMLInputElement, text: string): void {
  field.select();
  insert(text);
}

/**
 * Number fields of browsers that write 12.5 drop a comma, and "12,5" becomes 125. This writes a dot in its place. Only
 * three digits after a comma are thousands: their dot goes, and comes back when a fourth is typed or one is deleted.
 */
export function useDecimalComma() {
  const state = useRef({
    isWriting: false,
    composed: '',
    last: '',
    /** The dot stands for a comma, which may still part thousands. */
    isComma: false,
    thousands: null as { shown: string; decimal: string } | null,
  }).current;

  const write = (change: () => void) => {
    state.isWriting = true;
    change();
    state.isWriting = false;
  };

  const insertNumber = (field: HTMLInputElement, text: string) => {
    const before = field.value;
    const number = withDecimalPoint(text);
    insert(number);
    const decimal = text.replace(',', '.');
    const isThousands = field.value === number && number !== decimal && WITH_THREE_DECIMALS.test(decimal);
    state.thousands = isThousands ? { shown: number, decimal } : null;
    state.isComma = /^[+-]?\d*,\d*$/.test(text);
    if (text === ',' && before && field.validity.badInput) {
      // This is a second dot, unless it took the place of the whole number.
      remove();
      if (field.value !== before) insert('.');
    }
    if (text === ',' && before.includes('.') && field.value === before) {
      state.isComma = false;
      if (WITH_DOT_IN_THOUSANDS.test(before)) replaceAll(field, `${before.replace('.', '')}.`);
    }
    state.last = field.value;
  };

  const readThousands = (field: HTMLInputElement) => {
    const { value } = field;
    const { thousands, last, isComma } = state;
    if (value === last) return;
    state.thousands = null;
    if (thousands) {
      const { shown, decimal } = thousands;
      const isLonger = value.startsWith(shown);
      const isShorter = shown.startsWith(value) && value.length > decimal.indexOf('.');
      if (isLonger) replaceAll(field, decimal + value.slice(shown.length));
      if (isShorter) replaceAll(field, decimal.slice(0, value.length + 1));
      state.isComma = isShorter;
    } else if (isComma && value.startsWith(last) && WITH_THREE_DECIMALS.test(value)) {
      state.thousands = { shown: value.replace('.', ''), decimal: value };
      replaceAll(field, state.thousands.shown);
    }
    state.last = field.value;
  };

  return {
    onBeforeInput: (event: InputEvent<HTMLInputElement>) => {
      const { data, currentTarget: field, nativeEvent } = event;
      if (state.isWriting || nativeEvent.type === 'compositionend') return;
      const typed = state.composed || data;
      // Copied amounts have a minus sign of their own, which the field would drop.
      const text = typed.replace(/^\s*[\u2212\u2013]/, '-');
      // A pasted text may be another number.
      if (/[.,]/.test(text) || (data.length > 1 && !state.composed)) {
        state.thousands = null;
        state.isComma = false;
      }
      const hasPoint = !text.includes(',') || takesComma();
      if (hasPoint && text === typed) return;
      event.preventDefault();
      write(() => (hasPoint ? insert(text) : insertNumber(field, text)));
    },
    onInput: ({ currentTarget: field, nativeEvent }: InputEvent<HTMLInputElement>) => {
      if (state.isWriting) return;
      if (!nativeEvent.isComposing) return write(() => readThousands(field));
      state.composed = nativeEvent.data ?? '';
      // It is composed in the place of another number.
      if (field.value.length < state.last.length) state.thousands = null;
    },
    onCompositionEnd: ({ data, currentTarget: field }: CompositionEvent<HTMLInputElement>) => {
      const { composed } = state;
      state.composed = '';
      write(() => {
        if (!data.includes(',') || takesComma()) return readThousands(field);
        // A field that is left keeps the comma, and cannot read it.
        if (composed && !field.validity.badInput) return;
        for (const _ of composed) remove();
        insertNumber(field, data);
      });
    },
  };
}
