import { useStore } from 'zustand';
import { navigateInApp } from '../../core/links/openLink';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useSettings } from '../../core/settings/SettingsProvider';
import { logger } from '../../shared/logger';
import type { ChatMessage } from '../chat/chatRecords';
import { replaceInlineImages } from '../chat/inlineImages';
import { textToSpeech } from './TextToSpeechService';

const OPEN_SETTINGS = { label: 'AI Settings', onClick: () => navigateInApp('/settings?tab=ai') };

export const useIsSpeaking = (messageId: string): boolean =>
  useStore(textToSpeech.playback, (playback) => playback?.messageId === messageId && playback.isPlaying);

/** Plays, pauses or resumes a message in the user's voice settings. */
export function useTextToSpeech(): (message: ChatMessage) => Promise<void> {
  const { readAloud, selectedVoice: voiceId, conversationSettings } = useSettings().settings;
  const { showNotification } = useNotification();
  return async ({ id, text }) => {
    if (!readAloud) {
      showNotification({ type: 'info', message: 'Turn on "Read answers aloud" to hear this.', action: OPEN_SETTINGS });
      return;
    }
    const { stability, similarity } = conversationSettings;
    try {
      await textToSpeech.toggle(id, replaceInlineImages(text), { voiceId, stability, similarity });
    } catch (error) {
      logger.error('[AIChat] TTS Error:', error);
      const message = 'Failed to convert text to speech. Please check your settings.';
      showNotification({ message, action: OPEN_SETTINGS });
    }
  };
}
