/*
 * Lets the user choose a view's icon from emoji, from a fresh upload or from icons uploaded
 * earlier. Each of the three tabs ends in the same onPick callback with a string, either an emoji
 * or an image address. Nothing is saved to the view here; that is left to whoever passes onPick.
 */
import { useQuery } from '@tanstack/react-query';
import { Images, Smile, Upload, X } from 'lucide-react';
import { useState } from 'react';
import { useStore } from 'zustand';
import { useNotification } from '../../../core/notices/NotificationProvider';
import { useUpload } from '../../../data/blocks/useUpload';
import { listViewIcons, uploadViewIcon, viewIconAddress } from '../../../data/databases/viewIcons';
import { Button, EmojiPicker, FileButton, Tabs, TabsList, TabsPanel, TabsTab } from '../../../kit';
import { StateLine } from '../../../kit/States';
import { ToolButton } from '../../../kit/ToolButton';
import { useDatabaseSession } from '../../session/session';
import { Hint } from '../forms/fields';
import { MenuSection } from './MenuSection';
import styles from './menu.module.css';

/**
 * Splitting at single spaces gives one entry per emoji. Each entry is both the React key and the
 * picked value, so the list must hold no duplicates, and a doubled space would add an empty
 * button.
 */
const QUICK_ICONS =
  '📝 📋 📊 📈 📉 📆 📅 🗓️ ⏰ ⏳ 💡 🎯 🚀 ⭐ 🔥 💯 ✅ ❌ ⚠️ 📍 🎨 🎵 🎬 📸 📹 🎮 🔧 ⚙️ 🔍 📚 💰 💳 🏠 🏢 🚗 ✈️ 🌍 🌟 💎 🎁'.split(
    ' ',
  );

interface TabProps {
  userId: string;
  onPick: (icon: string) => void;
}

function UploadTab({ userId, viewId, onPick }: TabProps & { viewId: string }) {
  const { showNotification } = useNotification();
  const { views } = useDatabaseSession();
  // Choosing a file only keeps it here. The upload starts with the second button, which appears
  // once a file is held.
  const [file, setFile] = useState<File | null>(null);
  const { upload, isUploading } = useUpload({
    place: `view ${viewId} icon`,
    // Reads the store at the moment of the call instead of keeping the view from the last render.
    // A view that has gone gives undefined, which read copes with through its optional chaining.
    find: () => views.getState().views.find(({ id }) => id === viewId),
    read: (view) => view?.config?.icon,
    send: (chosen) => uploadViewIcon(userId, chosen),
    // The uploaded image's address takes the same way as a picked emoji. ViewIdentity closes the
    // picker on a pick, so the notification is what tells the user of the success.
    put(_view, url) {
      onPick(url);
      showNotification({ message: 'Icon uploaded successfully!', type: 'success' });
    },
    logLine: 'Error uploading icon:',
    describe() {
      showNotification({ message: 'Error uploading icon', type: 'error' });
      return '';
    },
  });
  return (
    <div className={styles.upload}>
      <FileButton inputId="db-icon-file-upload" accept="image/*" variant="outline" onFile={setFile}>
        {file?.name ?? 'Choose an image'}
      </FileButton>
      {file && (
        <Button disabled={isUploading} onClick={() => upload(file)}>
          {isUploading ? 'Uploading...' : 'Upload'}
        </Button>
      )}
    </div>
  );
}

function GalleryTab({ userId, onPick }: TabProps) {
  // The user's id in the key gives each user a separate cached list. A stale time of 0 makes that
  // list stale at once, so by the library's default it is fetched again when this tab mounts anew,
  // and recent uploads can show up. The empty default lets the list render before the data is
  // there.
  const { data: icons = [], isPending } = useQuery({
    queryKey: ['view-icons', userId],
    queryFn: () => listViewIcons(userId),
    staleTime: 0,
  });
  // The thumbnail loads from url, but a pick passes on the address built from path, so the two
  // must not be swapped.
  return (
    <MenuSection title="Your Icons">
      <div className={styles.icons}>
        {icons.map(({ path, url }) => (
          <button
            key={path}
            type="button"
            aria-label="Select uploaded icon"
            onClick={() => onPick(viewIconAddress(path))}
          >
            <img src={url} alt="" />
          </button>
        ))}
      </div>
      {isPending && <StateLine state="loading">Loading icons</StateLine>}
      {!isPending && icons.length === 0 && (
        <div className={styles.fields}>
          <Hint>No icons uploaded yet. Upload some icons to see them here.</Hint>
        </div>
      )}
    </MenuSection>
  );
}

interface ViewIconPickerProps {
  viewId: string;
  onPick: (icon: string) => void;
  onClose: () => void;
}

export function ViewIconPicker({ viewId, onPick, onClose }: ViewIconPickerProps) {
  // Uploading and the gallery both work on a user's own icons, so without a userId their panels
  // stay empty and the emoji tab alone is usable.
  const userId = useStore(useDatabaseSession().host, (state) => state.userId);
  return (
    <Tabs defaultValue="emoji">
      <div className={styles.pickerHead}>
        <TabsList>
          <TabsTab value="emoji">
            <Smile size={14} aria-hidden /> Emoji
          </TabsTab>
          <TabsTab value="upload">
            <Upload size={14} aria-hidden /> Upload
          </TabsTab>
          <TabsTab value="gallery">
            <Images size={14} aria-hidden /> Gallery
          </TabsTab>
        </TabsList>
        <ToolButton label="Close icon picker" onClick={onClose}>
          <X />
        </ToolButton>
      </div>
      <TabsPanel value="emoji">
        <EmojiPicker autoFocus={false} className={styles.emoji} onSelect={onPick} />
        <MenuSection title="Quick Icons">
          <div className={styles.icons}>
            {QUICK_ICONS.map((icon) => (
              <button key={icon} type="button" onClick={() => onPick(icon)}>
                {icon}
              </button>
            ))}
          </div>
        </MenuSection>
      </TabsPanel>
      <TabsPanel value="upload">{userId && <UploadTab userId={userId} viewId={viewId} onPick={onPick} />}</TabsPanel>
      <TabsPanel value="gallery">{userId && <GalleryTab userId={userId} onPick={onPick} />}</TabsPanel>
    </Tabs>
  );
}
