/*
 * Shows an attached file with its name, details, download button and description, or a place to
 * drop or choose one. Whether the block has an address decides between the two. An upload fills
 * the block's address, name and properties, from which the card then reads what it shows. The code
 * that downloads is loaded separately: it is asked for as soon as a card is shown, and awaited
 * again when the button is pressed.
 */
import { Download, FileIcon } from 'lucide-react';
import { usePreload } from '../../core/app/AppPart';
import { getFileErrorMessage, uploadEditorFile } from '../../data/blocks/mediaStorage';
import { Button, cx, FileButton, Spinner } from '../../kit';
import { loadWhenOnline, PART_NOT_LOADED } from '../../kit/lazyComponent';
import { errorText } from '../../shared/errorText';
import { formatFileSize } from '../../shared/fileSize';
import type { BlockSlotProps } from '../page/EditorContext';
import {
  getFileBlockDescription,
  getFileBlockName,
  getFileBlockSize,
  getFileTypeLabel,
  MAX_FILE_DESCRIPTION_LENGTH,
} from './attachments';
import { CaptionField } from './Caption';
import { DropZone } from './DropZone';
import styles from './media.module.css';
import { useDownload } from './useDownload';
import { useBlockUpload } from './usePageUpload';

const loadDownloads = () => import('../../data/blocks/downloadAttachment');
/**
 * Kept outside the component so that usePreload gets the same array at each render. It shares its
 * loader with the download, so an import that has succeeded is not fetched a second time.
 */
const PRELOADED = [{ load: loadDownloads }];

/**
 * 'running' and 'failed' have no entry: the button shows the first and an alert the second. The
 * status line itself stays in place while empty, so that screen readers can announce a text that
 * appears in it.
 */
const OUTCOMES: Readonly<Record<string, string>> = {
  saved: 'File saved.',
  cancelled: 'Save cancelled.',
  'download-started': 'Download started.',
};

export function FileBlock(props: BlockSlotProps) {
  if (props.data.url) return <FileCard {...props} />;
  // A reader who cannot edit gets a plain note, since the drop zone would offer an upload.
  return props.readOnly ? <p className={styles.note}>No file attached.</p> : <EmptyFile {...props} />;
}

function FileCard({ data, onChange, onFocus, readOnly }: BlockSlotProps) {
  const name = getFileBlockName(data);
  const size = getFileBlockSize(data);
  // The size is compared with null because 0 is a size too: an empty file still has it listed. A
  // missing part is filtered out together with its separator.
  const details = [getFileTypeLabel(data, name), size !== null && formatFileSize(size)].filter(Boolean).join(' · ');
  const description = getFileBlockDescription(data);
  usePreload(PRELOADED);
  const [state, download] = useDownload(async () => {
    // Only a failure to load the code becomes PART_NOT_LOADED, with the first error kept as its
    // cause. Errors of the download itself come from the call below, outside this catch, and reach
    // the alert unchanged.
    const { downloadAttachment } = await loadWhenOnline(loadDownloads).catch((cause: unknown) => {
      throw new Error(PART_NOT_LOADED, { cause });
    });
    return downloadAttachment(data.url ?? '', name);
  });
  // Drives the button's label, icon and busy state together.
  const isDownloading = state.status === 'running';
  return (
    <div className={styles.block}>
      <div className={styles.card}>
        <div className={styles.header}>
          <FileIcon aria-hidden />
          <div className={styles.name}>
            {name}
            {details && <small>{details}</small>}
          </div>
          <Button
            variant="ghost"
            size="sm"
            aria-label={`${isDownloading ? 'Downloading' : 'Download'} ${name}`}
            busy={isDownloading}
            onClick={download}
          >
            {isDownloading ? <Spinner /> : <Download aria-hidden />} {isDownloading ? 'Downloading…' : 'Download'}
          </Button>
        </div>
      </div>
      {readOnly ? (
        description.trim() && <p className={styles.caption}>{description}</p>
      ) : (
        <>
          <CaptionField
            {...{ data, onFocus, readOnly }}
            text={description}
            label={`Description for ${name}`}
            placeholder="Add a description…"
            maxLength={MAX_FILE_DESCRIPTION_LENGTH}
            onWrite={(text) => onChange({ description: text.slice(0, MAX_FILE_DESCRIPTION_LENGTH) })}
          />
          {description.length >= MAX_FILE_DESCRIPTION_LENGTH && (
            <p role="alert" className={cx(styles.error, styles.limit)}>
              A description holds {MAX_FILE_DESCRIPTION_LENGTH} characters. Press Enter to write on below the file.
            </p>
          )}
        </>
      )}
      <p role="status" className={styles.note}>
        {OUTCOMES[state.status]}
      </p>
      {state.status === 'failed' && (
        <p role="alert" className={styles.error}>
          {errorText(state.error, 'Could not download this file. Please try again.')}
        </p>
      )}
    </div>
  );
}

function EmptyFile({ data }: BlockSlotProps) {
  // The upload is tied to the block's id, and the object returned by the function holds the fields
  // for that block. The drop zone and the file button share the one upload function, so both
  // report through the same error and busy state.
  const { upload, isUploading, error } = useBlockUpload(
    data.id,
    async (file) => {
      const { url, name, mimeType, size } = await uploadEditorFile(file);
      // The name is stored twice: as the block's own name and, under sourceName, as the name that
      // came with the upload.
      return { url, name, properties: { sourceName: name, mimeType, size, source: 'upload' } };
    },
    {
      logLine: 'File attachment upload failed:',
      // Supplies the sentence shown in the drop zone, with the text below as the fallback for
      // getFileErrorMessage.
      describe: (failure) =>
        getFileErrorMessage(failure, 'Could not upload this file. Check your connection and try again.'),
    },
  );
  return (
    <DropZone onFile={upload} error={error}>
      <p>
        <FileIcon aria-hidden /> Drop any file here, such as a .zip, PDF or document, or choose one. Up to 100 MB.
      </p>
      <FileButton data-block-focus inputLabel="Choose a file to attach" disabled={isUploading} onFile={upload}>
        {isUploading && <Spinner />} {isUploading ? 'Uploading…' : 'Choose file'}
      </FileButton>
    </DropZone>
  );
}
