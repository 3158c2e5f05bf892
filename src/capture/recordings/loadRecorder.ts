export const loadUnsavedRecordingList = async () => (await import('./UnsavedRecordingList')).UnsavedRecordingList;

/** Loads a recorder along with the list that takes over its failed uploads, which is needed just when the network is gone. */
export const loadRecorder = async <Module>(recorder: Promise<Module>): Promise<Module> =>
  (await Promise.all([recorder, loadUnsavedRecordingList()]))[0];
