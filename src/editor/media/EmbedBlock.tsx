/*
 * Shows a linked page or player in a frame, or a field to enter its address. The draft decides
 * between the two: while it is a string, or the block has no address, an editable block shows the
 * field. Enter, the Embed button and leaving the block all end in commit, which closes the field
 * and writes the trimmed address if it changed. Until then a leave guard holds the typed text.
 */
import { Link2, X } from 'lucide-react';
import { type FocusEvent, useEffect, useState } from 'react';
import { embedFrame } from '../../core/links/embedFrame';
import { setLeaveGuard } from '../../data/autosave/leaveGuard';
import { Button, Input } from '../../kit';
import { type BlockSlotProps, useEditor } from '../page/EditorContext';
import { blockElementOf } from '../text/caretHints';
import { useLeavingKeys } from '../text/useFieldKeys';
import { embedPlayerOf } from './embeds';
import styles from './media.module.css';

function renderEmbedFrame(text: string) {
  const { title, height, address, allow } = embedPlayerOf(text.trim());
  // Text that does not begin with http: or https: gets no frame, whatever embedPlayerOf made of
  // it; the reader sees the note below instead.
  const frame = /^https?:/i.test(text.trim()) ? embedFrame(address) : null;
  if (!frame) return <p className={styles.unavailable}>Preview not available</p>;
  return <iframe {...frame} title={title} width="100%" height={height} allow={allow} allowFullScreen loading="lazy" />;
}

export function EmbedBlock({ data, onChange, readOnly }: BlockSlotProps) {
  const { editor, operations } = useEditor();
  const url = data.url ?? '';
  // Null means that nobody is editing. An empty string is a field that was cleared, and keeps the
  // field open even where the block has an address.
  const [draft, setDraft] = useState<string | null>(null);
  const leave = useLeavingKeys();
  // Runs after each render, as it has no dependency list, so that the guard writes the latest text
  // through the latest onChange. setDraft keeps its identity for the life of the component and so
  // names the same guard when it is set and when it is cleared.
  useEffect(() => {
    const typed = draft?.trim();
    setLeaveGuard(setDraft, Boolean(typed) && typed !== url, () => onChange({ url: typed }));
    return () => setLeaveGuard(setDraft, false);
  });

  if (!readOnly && (draft !== null || url === '')) {
    const text = draft ?? '';
    const commit = () => {
      setDraft(null);
      if (text.trim() !== url) onChange({ url: text.trim() });
    };
    const commitAndGoOn = () => {
      // An empty field is not committed, here or on leaving, so clearing the text does not erase a
      // saved address; the remove button does that.
      if (!text.trim()) return;
      commit();
      operations.writeBelow(data);
    };
    // Escape leaves the address as it is, with the focus on the block.
    const commitOnLeaving = ({ currentTarget, relatedTarget }: FocusEvent) => {
      // Only the window was left, such as to copy an address elsewhere.
      if (document.activeElement === currentTarget) return;
      // Moving from the field to the Embed button stays inside the block and commits nothing,
      // which leaves the work to the click.
      if (text.trim() && !blockElementOf(currentTarget)?.contains(relatedTarget)) commit();
    };
    return (
      <div className={styles.empty}>
        <Input
          aria-label="Link to embed"
          placeholder="Paste a link to embed..."
          value={text}
          onChange={(event) => setDraft(event.target.value)}
          onBlur={commitOnLeaving}
          onKeyDown={(event) => {
            if (event.key === 'Escape' && url) setDraft(null);
            if (leave(event) || event.key !== 'Enter') return;
            event.preventDefault();
            commitAndGoOn();
          }}
        />
        <Button size="sm" disabled={!text.trim()} onClick={commitAndGoOn} onBlur={commitOnLeaving}>
          Embed
        </Button>
      </div>
    );
  }
  if (!url) return null;

  // The block's row keeps a copy of the address in `properties`, which would take the removed one's place.
  const remove = () => {
    // Takes both address keys out and keeps the other properties for the write below.
    const { url: _url, src: _src, ...properties } = data.properties ?? {};
    onChange({ url: '', properties });
    editor.focusBlock(data.id);
  };
  const edit = () => {
    setDraft(url);
    editor.focusBlock(data.id);
  };
  return (
    <div className={styles.embed}>
      <div className={styles.header}>
        <Link2 aria-hidden />
        <span className={styles.address}>{url}</span>
        {!readOnly && (
          <>
            <Button variant="ghost" size="sm" onClick={edit}>
              Edit
            </Button>
            <Button variant="ghost" size="sm" aria-label="Remove embed" onClick={remove}>
              <X aria-hidden />
            </Button>
          </>
        )}
      </div>
      {renderEmbedFrame(url)}
    </div>
  );
}
