/*
 * Lets the user pick a page icon in a popover with tabs for emoji, upload and gallery. Emoji,
 * quick icons and gallery pictures go through choose, which closes the popover and reports the
 * icon as a string. An upload goes through useUserImages, which gets a function that changes the
 * icon on the document. The open tab and the chosen file are held by the parent as a draft, so
 * each change is sent up and comes back as a prop.
 */
import { X } from 'lucide-react';
import { ICON_IMAGES } from '../../data/blocks/userImages';
import { type Anchor, Button, cx, FileButton, Popover, Tabs, TabsList, TabsPanel, TabsTab } from '../../kit';
import EmojiPickerPanel from '../../kit/EmojiPickerPanel';
import { StateLine } from '../../kit/States';
import styles from './pickers.module.css';
import { Thumbnail } from './Thumbnail';
import { useUserImages } from './useUserImages';

/**
 * Each line is split at single spaces. A double space would give a button without an icon, and a
 * repeated emoji would give two buttons the same key.
 */
const QUICK_ICONS = [
  '📝 📋 📊 📈 📉 📆 📅 🗓️ ⏰ ⏳ 💡 🎯 🚀 ⭐ 🔥 💯 ✅ ❌ ⚠️ 📍',
  '🎨 🎵 🎬 📸 📹 🎮 🔧 ⚙️ 🔍 📚 💰 💳 🏠 🏢 🚗 ✈️ 🌍 🌟 💎 🎁',
].flatMap((line) => line.split(' '));

/** What the picker keeps from one opening to the next. */
export interface IconPickerDraft {
  /**
   * The value is a tab's label in lower case, so 'Gallery' is stored as 'gallery'. The panels
   * below use the same spelling, and both must change together.
   */
  tab: string;
  /**
   * This file has been picked but not necessarily uploaded. Picking only fills the draft, and the
   * upload starts with the separate Upload button.
   */
  file?: File;
}

interface IconPickerProps {
  anchor: Anchor;
  userId: string;
  hasIcon: boolean;
  draft: IconPickerDraft;
  onDraftChange: (draft: IconPickerDraft) => void;
  /** An emoji or an image's address; null removes the icon. */
  onChoose: (icon: string | null) => void;
  onClose: () => void;
}

export default function IconPicker({
  anchor,
  userId,
  hasIcon,
  draft,
  onDraftChange,
  onChoose,
  onClose,
}: IconPickerProps) {
  // Closing comes first, so the parent can settle the focus while the old icon is still in place.
  // Null removes the icon.
  const choose = (icon: string | null) => {
    onClose();
    onChoose(icon);
  };
  const { tab, file } = draft;
  const images = useUserImages({
    part: 'icon',
    folder: ICON_IMAGES,
    userId,
    // The address is written to the document that is passed in, not reported through onChoose.
    put: (document, address) => document.changeIcon(address),
    onClose,
    logLine: 'Icon upload failed:',
    message: 'Failed to upload icon',
  });
  // The focus starts in the emoji search only when that tab is open, since the other tabs name no
  // target of their own. The class icon-picker-menu is more than styling: PageIconButtons looks
  // for it to decide whether the focus was inside the picker when it closed. Both draft updates
  // spread the old draft, so switching tabs keeps the chosen file and choosing a file keeps the
  // tab.
  return (
    <Popover
      label="Page icon"
      anchor={anchor}
      initialFocus={tab === 'emoji' ? 'input' : undefined}
      className={cx('icon-picker-menu', styles.iconPicker)}
      onClose={onClose}
    >
      <Tabs value={tab} onValueChange={(next) => onDraftChange({ ...draft, tab: String(next) })}>
        <div className={styles.top}>
          <TabsList>
            {['Emoji', 'Upload', 'Gallery'].map((name) => (
              <TabsTab
                key={name}
                className={cx('icon-picker-tab', tab === name.toLowerCase() && 'active')}
                value={name.toLowerCase()}
              >
                {name}
              </TabsTab>
            ))}
          </TabsList>
          <Button variant="ghost" size="sm" aria-label="Close icon picker" onClick={onClose}>
            <X aria-hidden />
          </Button>
        </div>
        <TabsPanel value="emoji" className={styles.section}>
          <EmojiPickerPanel className={styles.emoji} onSelect={choose} />
          <h3>Quick Icons</h3>
          <div className={styles.quickIcons}>
            {QUICK_ICONS.map((icon) => (
              <button key={icon} type="button" onClick={() => choose(icon)}>
                {icon}
              </button>
            ))}
          </div>
        </TabsPanel>
        <TabsPanel value="upload" className={styles.section}>
          <FileButton
            inputId="icon-file-upload"
            accept="image/*"
            disabled={images.isUploading}
            onFile={(next) => onDraftChange({ ...draft, file: next })}
          >
            <span className={styles.fileName}>{file?.name ?? 'Choose an image'}</span>
          </FileButton>
          {file && (
            <Button size="sm" disabled={images.isUploading} onClick={() => images.upload(file)}>
              {images.isUploading ? 'Uploading...' : 'Upload'}
            </Button>
          )}
          {images.error && (
            <span role="alert" className={styles.error}>
              {images.error}
            </span>
          )}
        </TabsPanel>
        <TabsPanel value="gallery" className={styles.section}>
          <h3>Your Icons</h3>
          {images.addresses.length === 0 && (
            <StateLine state={images.isListing ? 'loading' : 'empty'}>
              {images.isListing ? 'Loading...' : 'No icons uploaded yet. Upload some icons to see them here.'}
            </StateLine>
          )}
          <div className={styles.icons}>
            {images.addresses.map((address, index) => (
              <Thumbnail
                key={address}
                address={address}
                label={`Use uploaded icon ${index + 1}`}
                onClick={() => choose(address)}
              />
            ))}
          </div>
        </TabsPanel>
      </Tabs>
      {hasIcon && (
        <footer className={styles.footer}>
          <Button variant="ghost" size="sm" onClick={() => choose(null)}>
            Remove icon
          </Button>
        </footer>
      )}
    </Popover>
  );
}
