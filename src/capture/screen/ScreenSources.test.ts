/*
 * Checks that a camera alone is refused. The message matters: a failed camera request would reject
 * too, but with different words.
 */
import { expect, it } from 'vitest';
import { toWorkingOptions } from './recordingOptions';
import { ScreenSources } from './ScreenSources';

it('asks for the screen or the microphone before it turns on a camera that nothing would show', async () => {
  const options = { ...toWorkingOptions({}), includeScreen: false, includeMicrophone: false, includeWebcam: true };
  const sources = new ScreenSources(
    () => options,
    () => {},
  );
  await expect(sources.acquireMediaStreams()).rejects.toThrow('Turn on the screen or the microphone');
});
