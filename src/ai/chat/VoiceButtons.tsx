/*
 * Offers two toggle buttons that listen to speech, one to dictate and one for a voice chat. The
 * single `mode` state drives both: a button sets it, an effect starts recognition for it, and an
 * error or the end of recognition clears it. In a voice chat a heard phrase is sent, and its
 * answer is read aloud if the settings ask for it.
 */
import { AudioLines, Mic } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useSettings } from '../../core/settings/SettingsProvider';
import { describeSpeechError, getSpeechRecognition } from '../../platform/speech';
import { textToSpeech } from '../speech/TextToSpeechService';
import { useTextToSpeech } from '../speech/useTextToSpeech';
import { chatStore } from './chatStore';
import { sendWithLastWords, startDictation } from './dictation';
import { IconButton } from './IconButton';
import { useChatEnvironment } from './useChatEnvironment';

/** Dictation writes into the composer until it is stopped. A voice chat sends the first sentence that it hears. */
type Mode = 'dictation' | 'voiceChat';

/** Shown only in browsers that recognize speech. */
export function VoiceButtons() {
  const environment = useChatEnvironment();
  const { readAloud } = useSettings().settings;
  const playTTSAudio = useTextToSpeech();
  const [mode, setMode] = useState<Mode | null>(null);

  // As an effect event it sees the latest mode, settings and environment, without their changes
  // restarting recognition.
  const onPhrase = useEffectEvent(async () => {
    if (mode !== 'voiceChat') return;
    const answer = await sendWithLastWords(environment);
    // The chat has no current conversation once the user has left its page.
    if (answer && readAloud && chatStore.getState().currentId) await playTTSAudio(answer);
  });

  const onError = useEffectEvent((error: unknown) => {
    setMode(null);
    const message = describeSpeechError(error);
    if (message) environment.notify({ message });
  });

  useEffect(() => {
    if (!mode) return;
    // Otherwise the microphone could pick up an answer that is still being read aloud.
    textToSpeech.stop();
    try {
      // What this returns becomes the effect's cleanup, which runs when the mode or the user
      // changes and on unmount.
      return startDictation(environment.userId, {
        onPhrase: () => void onPhrase(),
        onError: (error) => onError(error),
        onEnd: () => setMode(null),
      });
    } catch (error) {
      onError(error);
    }
  }, [mode, environment.userId]);

  if (!getSpeechRecognition()) return null;
  // Pressing the active button clears the mode, and pressing the other one replaces it, so the two
  // never listen together.
  const toggle = (own: Mode) => ({ 'aria-pressed': mode === own, onClick: () => setMode(mode === own ? null : own) });
  return (
    <>
      <IconButton label="Start voice chat" title="Voice Chat" Icon={AudioLines} {...toggle('voiceChat')} />
      <IconButton label="Record audio" Icon={Mic} {...toggle('dictation')} />
    </>
  );
}
