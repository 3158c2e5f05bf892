import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';

/** What was typed in cells that cannot hold it. It outlives the cell, which goes when its table scrolls or is left. */
const texts = createStore<Readonly<Record<string, string | undefined>>>(() => ({}));
registerAccountCache(() => texts.setState({}, true));

export function useRefusedText(rowId: string, propertyId: string) {
  const key = `${rowId} ${propertyId}`;
  return [useStore(texts, (all) => all[key]), (text?: string) => texts.setState({ [key]: text })] as const;
}
