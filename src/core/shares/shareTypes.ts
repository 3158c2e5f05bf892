import type { SharedFile as ShellFile, SharePayload as ShellShare } from '../../platform/shareIntake';
import type { JsonRecord } from '../../shared/json';

export type ShareMode = 'new_page' | 'append_to_page' | 'database_row';

export interface ShareDestination {
  id: string;
  type: 'root' | 'page' | 'database';
  title: string;
}

export interface ShareRecoveryChoice {
  accountId: string;
  destination: ShareDestination;
  mode: ShareMode;
}

/** What makes a retry the same save: it sends the same body under the same id. */
export interface ShareSaveOperation {
  version: 1;
  id: string;
  context: { accountId: string; kind: 'page' | 'append' | 'row'; targetId: string | null; fingerprint: string };
  /** "writing" from the moment at which the server may have the record. */
  phase: 'preparing' | 'writing';
  prepared?: JsonRecord;
}

export interface SharedFile extends ShellFile {
  /** In place of `dataBase64`, when that is too large for local storage and lies in the browser's database. */
  storedData?: { key: string; length: number };
}

/** A share as the app holds it until it is saved. */
export interface SharePayload extends ShellShare {
  sharedFiles?: SharedFile[];
  saveOperation?: ShareSaveOperation;
  recoveryChoice?: ShareRecoveryChoice;
}
