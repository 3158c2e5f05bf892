import { AudioLines, Mic } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useSettings } from '../../core/settings/SettingsProvider';
import { describeSpeechError, getSpeechRecognition, listenToSpeech } from '../../platform/speech';
import { textToSpeech } from '../speech/TextToSpeechService';
import { useTextToSpeech } from '../speech/useTextToSpeech';
import { sendChatMessage } from './chatActions';
import { chatStore } from './chatStore';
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

  const onWords = useEffectEvent(async (words: string, unsettled: string) => {
    chatStore.setState({ heard: unsettled.trim() });
    if (!words.trim()) return;
    chatStore.setState(({ input }) => ({ input: `${input.trimEnd()} ${words.trim()}`.trimStart() }));
    if (mode !== 'voiceChat') return;
    setMode(null);
    const answer = await sendChatMessage(environment);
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
    textToSpeech.stop();
    try {
      const stopListening = listenToSpeech({
        onWords: (settled, unsettled) => void onWords(settled, unsettled),
        onError: (error) => onError(error),
        onEnd: () => setMode(null),
      });
      chatStore.setState({ heard: '' });
      return () => {
        stopListening();
        chatStore.setState({ heard: null });
      };
    } catch (error) {
      onError(error);
    }
  }, [mode]);

  if (!getSpeechRecognition()) return null;
  const toggle = (own: Mode) => ({ 'aria-pressed': mode === own, onClick: () => setMode(mode === own ? null : own) });
  return (
    <>
      <IconButton label="Start voice chat" title="Voice Chat" Icon={AudioLines} {...toggle('voiceChat')} />
      <IconButton label="Record audio" Icon={Mic} {...toggle('dictation')} />
    </>
  );
}
