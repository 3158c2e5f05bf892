// The bytes of large shared files, in the browser's database: local storage holds about five million characters.
import { logger } from '../../shared/logger';
import { localStore } from '../safeStorage';

const STORE = 'bytes';
/** The copies of running writes may take this much of local storage together; the rest stays free for others. */
const MAX_COPIED_LENGTH = 4_000_000;

const copyKey = (key: string) => `talvomindra.sharedBytes.${key}`;
let copiedLength = 0;

let opened: Promise<IDBDatabase> | undefined;

function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open('talvomindra.pendingNativeShare', 1);
    request.onupgradeneeded = () => request.result.createObjectStore(STORE);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

async function transact(mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest): Promise<unknown> {
  opened ??= open();
  const transaction = (await opened).transaction(STORE, mode);
  const request = work(transaction.objectStore(STORE));
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve(request.result);
    transaction.onabort = () => reject(transaction.error);
  });
}

/** The database takes a moment, and the app may end in it. Local storage is written at once, and holds a copy until then. */
async function write(key: string, base64: string): Promise<void> {
  const isCopied = copiedLength + base64.length <= MAX_COPIED_LENGTH && localStore.setText(copyKey(key), base64);
  if (isCopied) copiedLength += base64.length;
  try {
    await transact('readwrite', (store) => store.put(base64, key));
    localStore.remove(copyKey(key));
  } catch (error) {
    if (!isCopied) throw error;
    logger.warn('A shared file stays in local storage:', error);
  } finally {
    if (isCopied) copiedLength -= base64.length;
  }
}

export const sharedBytes = {
  write,
  read: async (key: string) => localStore.getText(copyKey(key)) ?? transact('readonly', (store) => store.get(key)),
  remove(key: string) {
    localStore.remove(copyKey(key));
    return transact('readwrite', (store) => store.delete(key));
  },
};
