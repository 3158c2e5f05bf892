// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { signStoredMedia } from '../../data/blocks/mediaStorage';
import type { EditorBlock } from '../../shared/records';
import { VideoBlock } from './VideoBlock';

// Signing becomes a bare mock, which the first test fills with a counter.
vi.mock('../../data/blocks/mediaStorage', () => ({ resolveStoredMediaLocation: () => null, signStoredMedia: vi.fn() }));
vi.mock('./Caption', () => ({ Caption: () => null }));

afterEach(() => {
  cleanup();
  // Puts back the media element's own members after the test that spies on them.
  vi.restoreAllMocks();
});

const videoBlock = (data: Partial<EditorBlock>, onChange = vi.fn()) => (
  <VideoBlock
    data={{ id: 'a', type: 'video', ...data }}
    {...{ onChange, onFocus() {}, renderNestedBlocks: () => null }}
    {...{ isActive: false, readOnly: false, userId: 'me' }}
  />
);

// Each row holds a media error code, the expected message and whether a retry is offered. In the
// HTML standard 2 is a network error, 3 a decoding error and 4 an unsupported source.
it.each([
  [2, /could not load/, true],
  [3, /could not be decoded/, false],
  [4, /record it again as MP4/, false],
])('renews its address once after media error %i, then says what is wrong', async (code, message, canRetry) => {
  let signed = 0;
  // Each signing yields a new address, so the video's src tells which one the player is using.
  vi.mocked(signStoredMedia).mockImplementation(async () => `https://files.test/${++signed}`);
  const onChange = vi.fn();
  const { container } = render(videoBlock({ filePath: 'me/talk.webm' }, onChange));
  const failAt = async (address: string) => {
    // Signing is asynchronous, so the failure must wait until the expected address has reached the
    // element.
    await waitFor(() => expect(container.querySelector('video')?.src).toBe(address));
    const video = container.querySelector('video') ?? container;
    // The event carries no code of its own; the player reads it from the element's error property.
    // It is configurable because later calls define it again.
    fireEvent.error(Object.defineProperty(video, 'error', { value: { code }, configurable: true }));
  };
  // The first failure leads to a second signing without a message. The failure of that second
  // address is the one that gets reported.
  await failAt('https://files.test/1');
  await failAt('https://files.test/2');

  expect(screen.getByRole('alert').textContent).toMatch(message);
  expect(screen.queryByRole('button', { name: 'Retry video' }) !== null).toBe(canRetry);
  expect(signed).toBe(2);
  // Renewal must not write the temporary address into the block.
  expect(onChange).not.toHaveBeenCalled();

  // Once it has played, the next expiry is renewed too.
  fireEvent.playing(container.querySelector('video') ?? container);
  // The same address fails again, but playing in between has allowed another renewal, hence the
  // third signing.
  await failAt('https://files.test/2');
  expect(signed).toBe(3);
});

it('knows the length of a file that had loaded before its player was on the page', () => {
  // State 4 means that the element already has enough data, as with a file that finished loading
  // before its handlers were attached.
  vi.spyOn(HTMLMediaElement.prototype, 'readyState', 'get').mockReturnValue(4);
  vi.spyOn(HTMLMediaElement.prototype, 'duration', 'get').mockReturnValue(30);
  // The only duration event here comes from load, and the block records no length, so the 0:30
  // below has to come from the element.
  vi.spyOn(HTMLMediaElement.prototype, 'load').mockImplementation(function load(this: HTMLMediaElement) {
    fireEvent.durationChange(this);
  });
  render(videoBlock({ url: 'https://files.test/talk.webm' }));
  expect(screen.getByLabelText('Video timeline').getAttribute('aria-valuetext')).toBe('0:00 of 0:30');
});
