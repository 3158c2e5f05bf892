/*
 * Shows a card for a page link without a target, together with the picker that fills it. The
 * picker opens from a click on the card, or once by itself when the block is active and editable.
 * Choosing, dismissing and undoing all pass through the same closing step, which hands the focus
 * back to the block.
 */
import { Link } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { PageRecord } from '../../shared/records';
import { useEditor } from '../page/EditorContext';
import { LinkCard } from './PageLinkCards';
import { PageLinkPicker } from './PageLinkPicker';
import { normalizePageLinkVariant, type PageLinkVariant } from './pageLinks';

interface EmptyPageLinkProps {
  blockId: string;
  savedVariant: unknown;
  isActive: boolean;
  readOnly: boolean;
  onChoose: (page: PageRecord, variant: PageLinkVariant) => void;
}

/** A link that leads nowhere yet: asks where to, by itself when it was just made. */
export function EmptyPageLink({ blockId, savedVariant, isActive, readOnly, onChoose }: EmptyPageLinkProps) {
  const { editor } = useEditor();
  const [isOpen, setOpen] = useState(false);
  const [variant, setVariant] = useState(() => normalizePageLinkVariant(savedVariant));

  // Stays false while the block is inactive or read-only, so the automatic opening can still come
  // later, but then just once.
  const hasAsked = useRef(false);
  useEffect(() => {
    if (!isActive || readOnly || hasAsked.current) return;
    hasAsked.current = true;
    setOpen(true);
  }, [isActive, readOnly]);

  // Marks the question as asked even if a click opened the picker. Otherwise a block that becomes
  // active through this focus would open it again.
  const close = () => {
    hasAsked.current = true;
    setOpen(false);
    editor.focusBlock(blockId);
  };
  return (
    <>
      <LinkCard
        kind="empty"
        isActive={isActive}
        icon={<Link />}
        title="Link to a page"
        details="Select a page to link to"
        disabled={readOnly}
        onClick={() => setOpen(true)}
      />
      <PageLinkPicker
        isOpen={isOpen}
        variant={variant}
        onVariantChange={setVariant}
        onChoose={(page) => {
          onChoose(page, variant);
          close();
        }}
        onClose={close}
        onHistory={(direction) => {
          close();
          editor.history(direction);
        }}
      />
    </>
  );
}
