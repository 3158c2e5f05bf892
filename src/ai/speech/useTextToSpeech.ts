/*
 * Connects a message's speech button to the app's single player. One press on a message leads to
 * one of three things: the message that the player holds is paused or resumed, another is
 * converted and played, or a notice explains that reading aloud is off. Failures are logged, the
 * player is emptied so that no message stays marked as held, and the user is told.
 */
import { useStore } from 'zustand';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useSettings } from '../../core/settings/SettingsProvider';
import { logger } from '../../shared/logger';
import type { ChatMessage } from '../chat/chatRecords';
import { replaceInlineImages } from '../chat/inlineImages';
import { OPEN_AI_SETTINGS } from '../settings/openAiSettings';
import { textToSpeech } from './TextToSpeechService';

const CONVERSION_FAILED = 'Failed to convert text to speech. Please check your settings.';
const PLAYBACK_FAILED = 'Failed to play audio. Please check your ElevenLabs API key in settings.';

/**
 * The selector yields a plain boolean, so a component re-renders only when its own message starts
 * or stops speaking, not on each change of the playback.
 */
export const useIsSpeaking = (messageId: string): boolean =>
  useStore(textToSpeech.playback, (playback) => playback?.messageId === messageId && !playback.isPaused);

/** Plays, pauses or resumes a message in the user's voice settings. */
export function useTextToSpeech(): (message: ChatMessage) => Promise<void> {
  const { readAloud, selectedVoice: voiceId, conversationSettings } = useSettings().settings;
  const { showNotification } = useNotification();

  async function convertText({ id, text }: ChatMessage): Promise<void> {
    const { stability, similarity } = conversationSettings;
    try {
      await textToSpeech.convertWithElevenLabs(id, replaceInlineImages(text), { voiceId, stability, similarity });
      // Has no effect if the user paused during the conversion; the speech is then loaded and
      // waits for resume. It also does nothing when a newer message took over and has no speech
      // yet.
      await textToSpeech.play();
    } catch (error) {
      logger.error('[AIChat] TTS Error:', error);
      textToSpeech.stop();
      showNotification({ message: CONVERSION_FAILED, action: OPEN_AI_SETTINGS });
    }
  }

  async function pauseOrResume(): Promise<void> {
    try {
      if (textToSpeech.isPausedPlayback()) await textToSpeech.resume();
      else textToSpeech.pause();
    } catch (error) {
      logger.error('[MainChat] Playback error:', error);
      textToSpeech.stop();
      showNotification({ title: 'Error', message: PLAYBACK_FAILED });
    }
  }

  return async (message) => {
    // Tested before readAloud, so speech that is already loaded can still be paused after the
    // setting was turned off.
    if (textToSpeech.playback.getState()?.messageId === message.id) return pauseOrResume();
    if (readAloud) return convertText(message);
    showNotification({ type: 'info', message: 'Turn on "Read answers aloud" to hear this.', action: OPEN_AI_SETTINGS });
  };
}
