import { useState } from 'react';
import { useStore } from 'zustand';
import { waitingChanges } from '../../core/accountSaves';
import { Recall } from './recall';

/**
 * For a form that stays open until its change is made. Cancelling takes back what waits for the connection; what has gone out
 * cannot be taken back, and then `mayCancel` is false.
 */
export function useSending(close: () => void) {
  const isWaiting = useStore(waitingChanges, (count) => count > 0);
  const [recall, setRecall] = useState<Recall | null>(null);
  const [isAsked, setAsked] = useState(false);
  const mayCancel = recall === null || (isWaiting && !isAsked);
  const cancel = () => {
    if (!recall) return close();
    setAsked(true);
    recall.ask();
  };
  return {
    isSending: recall !== null,
    mayCancel,
    cancel,
    /** For Escape and the like, which close the form in any case. */
    leave: () => (mayCancel ? cancel() : close()),
    /** Gives undefined when the change was taken back. */
    async send<Result>(work: (recall: Recall) => Promise<Result>): Promise<Result | undefined> {
      const own = new Recall();
      setRecall(own);
      setAsked(false);
      try {
        return await Promise.race([work(own), own.done]);
      } catch (error) {
        if (!own.isAsked) throw error;
        close();
        return undefined;
      } finally {
        setRecall(null);
      }
    },
  };
}
