// The bytes of large shared files, in the browser's database: local storage holds about five million characters.
const STORE = 'bytes';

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

export const sharedBytes = {
  write: (key: string, base64: string) => transact('readwrite', (store) => store.put(base64, key)),
  read: (key: string) => transact('readonly', (store) => store.get(key)),
  remove: (key: string) => transact('readwrite', (store) => store.delete(key)),
};
