/*
 * Gathers the text of the folder's numbered SQL files into one ordered list of steps. Each import
 * with `?raw` yields the content of a file as a plain string, and the array pairs that string with
 * a name. An import alone does not make a step: only an entry in the array does, and the place of
 * that entry sets its turn. The numbers rise from top to bottom with gaps between them, so the
 * order of the array and the order of the names agree. Nothing here runs the SQL or checks the
 * list.
 */
import roles from './001-roles.sql?raw';
import changeNotices from './002-change-notices.sql?raw';
import signIn from './003-sign-in.sql?raw';
import storage from './004-storage.sql?raw';
import accounts from './010-accounts.sql?raw';
import buckets from './011-buckets.sql?raw';
import blocks from './050-blocks.sql?raw';
import databases from './051-databases.sql?raw';
import conversation from './052-conversation.sql?raw';
import reminders from './053-reminders.sql?raw';
import assistant from './054-assistant.sql?raw';
import capture from './055-capture.sql?raw';
import administration from './056-administration.sql?raw';
import procedures from './057-procedures.sql?raw';
import workspaceNotices from './058-change-notices.sql?raw';
import jobs from './060-jobs.sql?raw';
import catchUp from './061-catch-up.sql?raw';
import manyProcesses from './062-many-processes.sql?raw';
import ownership from './063-ownership.sql?raw';
import searchAndSlices from './064-search-and-slices.sql?raw';
import livePages from './070-live-pages.sql?raw';
import automationRuns from './080-automation-runs.sql?raw';
import databaseAccess from './081-database-access.sql?raw';
import assistantSecrets from './110-assistant-secrets-and-search.sql?raw';
import reminderDelivery from './120-reminder-delivery.sql?raw';
import importProgress from './130-import-progress.sql?raw';
import operations from './140-administration.sql?raw';
import automationLimits from './150-automation-limits.sql?raw';
import recordingPages from './151-recording-pages.sql?raw';
import updatesOfManyRows from './152-updates-of-many-rows.sql?raw';
import slicedTasks from './153-sliced-tasks.sql?raw';
import openedRows from './160-opened-rows.sql?raw';
import manyBlocks from './161-many-blocks-at-once.sql?raw';
import liveChats from './170-live-chats.sql?raw';
import pushKeys from './171-push-keys.sql?raw';
import largeRows from './180-large-rows.sql?raw';
import sizes from './181-sizes.sql?raw';
import automationBatches from './190-automation-batches.sql?raw';
import moreSizes from './191-more-sizes.sql?raw';
import openings from './200-openings.sql?raw';
import searchWithoutFiles from './210-search-without-files.sql?raw';
import searchWithoutShortFiles from './211-search-without-short-files.sql?raw';
import rowsByName from './220-rows-by-name.sql?raw';
import permanentHome from './225-permanent-home.sql?raw';
import searchSoon from './230-search-soon.sql?raw';
import pushSubscriptions from './240-push-subscriptions.sql?raw';
import currentBacklinks from './241-current-backlinks.sql?raw';
import relationAutomations from './250-relation-automations.sql?raw';
import linksOfNewRows from './251-links-of-new-rows.sql?raw';
import linksThatCompleteRows from './260-links-that-complete-rows.sql?raw';
import movedRows from './270-moved-rows.sql?raw';
import usedRenewals from './271-used-renewals.sql?raw';
import takenBackAccounts from './300-taken-back-accounts.sql?raw';
import uploadedPictures from './301-uploaded-pictures.sql?raw';
import pagesThatMoveAlong from './330-pages-that-move-along.sql?raw';
import ownValues from './340-own-values.sql?raw';
import linksInBlocks from './360-links-in-blocks.sql?raw';
import liveLinks from './380-live-links.sql?raw';
import saves from './390-saves.sql?raw';
import valuesById from './420-values-by-id.sql?raw';
import movesOfEachAccount from './450-moves-of-each-account.sql?raw';

/**
 * Ties the identity of a step to its text, so that code walking a list of steps needs no access to
 * the SQL files. The list in `workspace.ts` has the same shape and repeats the nine entries from
 * `050-blocks` to `058-change-notices` under the same names. A change to these fields therefore
 * reaches both lists, and an entry that is renamed or moved within that range has to change in
 * both to keep them alike.
 */
export interface SchemaStep {
  /**
   * The file name without `.sql`, number included. The number is part of the identity:
   * `056-administration` and `140-administration` differ in nothing else, nor do
   * `002-change-notices` and `058-change-notices`, which is why their imports need different
   * variable names. The check of shipped steps puts `.sql` back and compares the result with its
   * record, so a step under a new name counts as a changed one even when its SQL is the same.
   */
  name: string;
  /**
   * The whole file as one string, with its comments and blank lines. The check of shipped steps
   * hashes this text after turning CRLF into LF, so Windows line endings give the same hash, while
   * one added space gives another. Once a step is recorded in `shipped.txt`, even a reworded
   * comment inside its SQL fails that check, and a change belongs in a new file with an entry of
   * its own.
   */
  sql: string;
}

/** Every SQL file of this folder, in the order in which they build on each other. */
export const schemaSteps: SchemaStep[] = [
  { name: '001-roles', sql: roles },
  { name: '002-change-notices', sql: changeNotices },
  { name: '003-sign-in', sql: signIn },
  { name: '004-storage', sql: storage },
  { name: '010-accounts', sql: accounts },
  { name: '011-buckets', sql: buckets },
  { name: '050-blocks', sql: blocks },
  { name: '051-databases', sql: databases },
  { name: '052-conversation', sql: conversation },
  { name: '053-reminders', sql: reminders },
  { name: '054-assistant', sql: assistant },
  { name: '055-capture', sql: capture },
  { name: '056-administration', sql: administration },
  { name: '057-procedures', sql: procedures },
  { name: '058-change-notices', sql: workspaceNotices },
  { name: '060-jobs', sql: jobs },
  { name: '061-catch-up', sql: catchUp },
  { name: '062-many-processes', sql: manyProcesses },
  { name: '063-ownership', sql: ownership },
  { name: '064-search-and-slices', sql: searchAndSlices },
  { name: '070-live-pages', sql: livePages },
  { name: '080-automation-runs', sql: automationRuns },
  { name: '081-database-access', sql: databaseAccess },
  { name: '110-assistant-secrets-and-search', sql: assistantSecrets },
  { name: '120-reminder-delivery', sql: reminderDelivery },
  { name: '130-import-progress', sql: importProgress },
  { name: '140-administration', sql: operations },
  { name: '150-automation-limits', sql: automationLimits },
  { name: '151-recording-pages', sql: recordingPages },
  { name: '152-updates-of-many-rows', sql: updatesOfManyRows },
  { name: '153-sliced-tasks', sql: slicedTasks },
  { name: '160-opened-rows', sql: openedRows },
  { name: '161-many-blocks-at-once', sql: manyBlocks },
  { name: '170-live-chats', sql: liveChats },
  { name: '171-push-keys', sql: pushKeys },
  { name: '180-large-rows', sql: largeRows },
  { name: '181-sizes', sql: sizes },
  { name: '190-automation-batches', sql: automationBatches },
  { name: '191-more-sizes', sql: moreSizes },
  { name: '200-openings', sql: openings },
  { name: '210-search-without-files', sql: searchWithoutFiles },
  { name: '211-search-without-short-files', sql: searchWithoutShortFiles },
  { name: '220-rows-by-name', sql: rowsByName },
  { name: '225-permanent-home', sql: permanentHome },
  { name: '230-search-soon', sql: searchSoon },
  { name: '240-push-subscriptions', sql: pushSubscriptions },
  { name: '241-current-backlinks', sql: currentBacklinks },
  { name: '250-relation-automations', sql: relationAutomations },
  { name: '251-links-of-new-rows', sql: linksOfNewRows },
  { name: '260-links-that-complete-rows', sql: linksThatCompleteRows },
  { name: '270-moved-rows', sql: movedRows },
  { name: '271-used-renewals', sql: usedRenewals },
  { name: '300-taken-back-accounts', sql: takenBackAccounts },
  { name: '301-uploaded-pictures', sql: uploadedPictures },
  { name: '330-pages-that-move-along', sql: pagesThatMoveAlong },
  { name: '340-own-values', sql: ownValues },
  { name: '360-links-in-blocks', sql: linksInBlocks },
  { name: '380-live-links', sql: liveLinks },
  { name: '390-saves', sql: saves },
  { name: '420-values-by-id', sql: valuesById },
  { name: '450-moves-of-each-account', sql: movesOfEachAccount },
];
