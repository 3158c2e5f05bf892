/** The browser opens a file that is dropped where nothing takes it, in place of the app and of all that is not saved. */
export function keepFilesFromReplacingTheApp(): void {
  const refuse = (event: DragEvent) => {
    const isForField = event.target instanceof HTMLInputElement && event.target.type === 'file';
    if (event.defaultPrevented || isForField || !event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  };
  window.addEventListener('dragover', refuse);
  window.addEventListener('drop', refuse);
}
