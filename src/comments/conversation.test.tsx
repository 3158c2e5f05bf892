// @vitest-environment happy-dom
import { act, cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { AuthContext, type AuthValue, useAuth } from '../core/auth/useAuth';
import { NotificationProvider } from '../core/notices/NotificationProvider';
import { BacklinkService } from '../data/comments/BacklinkService';
import { type CommentNode, CommentService } from '../data/comments/CommentService';
import { MentionService, type MentionTarget } from '../data/comments/MentionService';
import { subscribeToTable } from '../data/live/tableChanges';
import { refreshTrashState } from '../data/pages/trashState';
import { BacklinksPanel } from './BacklinksPanel';
import { CommentThread } from './CommentThread';
import { formatCommentTime } from './commentTime';
import { MentionPopup } from './MentionPopup';

/** The page that the comments are about lies in the trash with this one. */
const trash = vi.hoisted(() => ({ trashed_with: null as string | null }));
// Vitest moves this call above the imports, which is why `trash` comes from vi.hoisted.
vi.mock('../core/backend/BackendClient', () => ({
  BackendClient: {
    // Answers for each page that is asked about, whatever procedure is named. `trash` is spread at
    // the time of the call, so a test can change it and then refresh.
    rpc: async (_: string, { page_ids }: { page_ids: string[] }) => ({
      data: page_ids.map((page_id) => ({ page_id, ...trash })),
      error: null,
    }),
  },
}));
// No live change arrives by itself. The mock still records its listeners, and the backlink test at
// the end takes one from there to call it by hand.
vi.mock('../data/live/tableChanges', () => ({ subscribeToTable: vi.fn(() => () => {}) }));
// The queries search the whole document, so a panel left over from one test would be found by the
// next.
afterEach(cleanup);

/**
 * By default an open, top-level comment written by the signed-in user. The fields come last and
 * override any of this, as in `is_resolved: true` for a settled one.
 */
const comment = (id: string, fields: Partial<CommentNode> = {}): CommentNode => ({
  id,
  block_id: 'cell',
  page_id: 'row',
  parent_comment_id: null,
  content: `Text of ${id}`,
  is_resolved: false,
  resolved_by: null,
  resolved_at: null,
  created_by: 'me',
  created_at: new Date().toISOString(),
  updated_at: '',
  replies: [],
  ...fields,
});

/**
 * Shared by all threads rendered here, so a test should look at its last call and not at how often
 * it was called.
 */
const onCount = vi.fn();

/**
 * Switching isOpen closes only the thread. The notification provider around it stays mounted, so a
 * message can still appear after the panel is gone.
 */
function SignedInThread({ isOpen = true }: { isOpen?: boolean }) {
  // Read outside the provider below, this is the context's default value. Only the user is
  // replaced in it.
  const signedOut = useAuth();
  const auth: AuthValue = { ...signedOut, user: { id: 'me' } };
  return (
    <AuthContext value={auth}>
      <NotificationProvider>
        <CommentThread blockId="cell" pageId="row" isOpen={isOpen} onCommentCountChange={onCount} />
      </NotificationProvider>
    </AuthContext>
  );
}

describe('the comment thread', () => {
  // What the server is taken to hold. A test replaces it and then calls `announce`, as if another
  // window had made the change.
  let stored: CommentNode[];
  // The listener that the thread passed when it subscribed, so it can be called only after a
  // render.
  let announce: Parameters<typeof CommentService.subscribeToComments>[1];

  beforeEach(() => {
    const ann = { id: 'ann', full_name: 'Ann', avatar_url: null, email: null };
    stored = [
      comment('mine', { replies: [comment('answer', { created_by: 'ann', author: ann })] }),
      comment('hers', { created_by: 'ann', author: ann }),
      comment('settled', { is_resolved: true }),
    ];
    // These tests make requests fail on purpose, and the logged errors would only clutter the
    // output.
    vi.spyOn(console, 'error').mockImplementation(() => {});
    // Reads the variable on every call. A fixed resolved value would keep returning the first
    // array after a test has assigned another.
    vi.spyOn(CommentService, 'getBlockComments').mockImplementation(async () => stored);
    vi.spyOn(CommentService, 'subscribeToComments').mockImplementation((_, listener) => {
      announce = listener;
      return () => {};
    });
  });

  // Buttons such as "Reply" exist once per comment, so queries are narrowed to the list item
  // nearest to the text.
  const itemOf = (text: string) => {
    const item = screen.getByText(text).closest('li');
    if (!item) throw new Error(`No comment says "${text}"`);
    return within(item);
  };

  it('shows open comments with their answers, and offers changes only to their author', async () => {
    render(<SignedInThread />);
    await screen.findByText('Text of mine');
    // Two of the four count: "mine" and "hers". "answer" is a reply and "settled" is resolved.
    expect(onCount).toHaveBeenLastCalledWith(2);
    expect(itemOf('Text of hers').getByText('Ann')).toBeTruthy();
    expect(itemOf('Text of hers').queryByRole('button', { name: /edit|delete|resolve/i })).toBeNull();
    // Somebody else wrote this reply, so it offers no changes, and a reply cannot be answered
    // either.
    expect(itemOf('Text of answer').queryByRole('button')).toBeNull();
    expect(screen.queryByText('Text of settled')).toBeNull();
    await userEvent.click(screen.getByRole('button', { name: '1 resolved comment' }));
    expect(itemOf('Text of settled').getByRole('button', { name: 'Unresolve comment' })).toBeTruthy();

    // Storing it is not enough to show it. The thread has to load again, which it does for an
    // event that names its own block.
    stored = [...stored, comment('new')];
    act(() => announce('insert', { block_id: 'another' }));
    expect(screen.queryByText('Text of new')).toBeNull();
    act(() => announce('insert', { block_id: 'cell' }));
    await screen.findByText('Text of new');
  });

  it('keeps a text that could not be saved, also when the panel is closed, and saves it once', async () => {
    // Only the first call fails in this way; the later attempts set up their own outcomes.
    const create = vi.spyOn(CommentService, 'createComment').mockRejectedValueOnce(new Error('offline'));
    const { rerender } = render(<SignedInThread />);
    await screen.findByText('Text of mine');
    const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'New comment' });
    const button = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Comment' });
    await userEvent.type(field(), '   ');
    // Spaces alone are no comment.
    expect(button().disabled).toBe(true);
    await userEvent.type(field(), 'Hello ');
    await userEvent.click(button());
    await screen.findByText(/Could not save your comment. Your draft is still here./);
    rerender(<SignedInThread isOpen={false} />);
    expect(screen.queryByRole('textbox')).toBeNull();
    rerender(<SignedInThread />);
    // The thread was unmounted in between, so the draft must live outside it. It comes back
    // exactly as typed, with the spaces around it.
    expect(field().value).toBe('   Hello ');
    // dispatchEvent returns false when a listener has called preventDefault, which is how a page
    // asks for confirmation before it is left. The negation turns that into true.
    const asksBeforeLeaving = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
    expect(asksBeforeLeaving()).toBe(true);

    // An error with this code brings its own message, which is shown in place of the general one.
    create.mockRejectedValueOnce(Object.assign(new Error('This is too long to be stored.'), { code: 'P0001' }));
    await userEvent.click(button());
    await screen.findByText('This is too long to be stored.');
    expect(field().value).toBe('   Hello ');

    // Also forgets the two failed calls, so that the list of calls below starts empty.
    create.mockReset();
    // Replaced by the real resolver once createComment is called, which leaves the save pending
    // until the test ends it.
    let finish = (_: CommentNode) => {};
    create.mockImplementation(() => new Promise((resolve) => (finish = resolve)));
    // The second click falls into the running save and must not send the text again.
    await userEvent.dblClick(button());
    // One call in all, with the spaces trimmed from what is sent though not from the field.
    expect(create.mock.calls).toEqual([
      [{ block_id: 'cell', page_id: 'row', content: 'Hello', parent_comment_id: null }],
    ]);
    expect(screen.getByText('Saving comment changes...')).toBeTruthy();
    act(() => finish(comment('x')));
    // The field empties only after the save has succeeded.
    await waitFor(() => expect(field().value).toBe(''));
    expect(asksBeforeLeaving()).toBe(false);
  });

  it('posts nothing about a page in the trash, and keeps the text until it is restored', async () => {
    const create = vi.spyOn(CommentService, 'createComment').mockResolvedValue(comment('x'));
    render(<SignedInThread />);
    await screen.findByText('Text of mine');
    const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'New comment' });
    await userEvent.type(field, 'Hello');
    const button = screen.getByRole('button', { name: 'Comment' });
    // Changes what the mocked backend answers and has the trash state read again, inside act so
    // that the panel has rendered the outcome before the next step.
    const move = (trashed_with: string | null) => {
      trash.trashed_with = trashed_with;
      return act(refreshTrashState);
    };
    await move('office');
    expect(screen.getByText('This page is in the trash. Restore it to comment on it.')).toBeTruthy();
    await userEvent.click(button);
    expect(create).not.toHaveBeenCalled();
    await move(null);
    expect(field.value).toBe('Hello');
    await userEvent.click(button);
    // Exactly one: the click made while the page was in the trash was ignored, not saved up for
    // later.
    expect(create).toHaveBeenCalledTimes(1);
  });

  it('tells of a comment that fails once its panel is closed, and keeps what is typed behind one that is being sent', async () => {
    // One entry per call, in the order of sending, so that each request can be settled long after
    // its panel has closed: 0 is the one that fails, 1 the one that succeeds.
    const answers: { keep: (stored: CommentNode) => void; fail: (error: Error) => void }[] = [];
    vi.spyOn(CommentService, 'createComment').mockImplementation(
      () => new Promise((keep, fail) => answers.push({ keep, fail })),
    );
    const { rerender } = render(<SignedInThread />);
    const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'New comment' });
    const sendAndClose = async () => {
      await userEvent.click(screen.getByRole('button', { name: 'Comment' }));
      rerender(<SignedInThread isOpen={false} />);
    };
    await userEvent.type(field(), 'Hello');
    await sendAndClose();
    // The request is still pending at this point, so there is nothing to tell yet.
    expect(screen.queryByText(/Could not save/)).toBeNull();
    // No thread is mounted now, so the message has to come from outside the panel.
    act(() => answers[0]?.fail(new Error('offline')));
    await screen.findByText(/Could not save your comment. Your draft is still here./);

    rerender(<SignedInThread />);
    // Nothing is typed before this second attempt. It sends the "Hello" that was kept as a draft.
    await sendAndClose();
    rerender(<SignedInThread />);
    await userEvent.type(field(), 'And you?');
    await act(async () => answers[1]?.keep(comment('x')));
    // The success concerns "Hello" alone and must not wipe what was typed while that was on its
    // way.
    expect(field().value).toBe('And you?');
    // Drafts outlive the panel, so this one would turn up in the field of a later test.
    await userEvent.clear(field());
  });

  it('keeps what is being written to a comment that another window deletes or resolves', async () => {
    const create = vi.spyOn(CommentService, 'createComment').mockResolvedValue(comment('x'));
    render(<SignedInThread />);
    await screen.findByText('Text of mine');
    await userEvent.click(itemOf('Text of mine').getByRole('button', { name: 'Edit comment' }));
    // Typing continues at the end of the existing text, which gives "Text of mine, longer".
    await userEvent.type(screen.getByRole('textbox', { name: 'Edit comment text' }), ', longer');
    await userEvent.click(itemOf('Text of hers').getByRole('button', { name: 'Reply' }));
    await userEvent.type(screen.getByRole('textbox', { name: 'Reply text' }), 'I agree');

    // Both ways of losing the comment at once: "mine", which is being edited, is gone, and "hers",
    // which is being answered, is resolved.
    stored = [comment('hers', { is_resolved: true })];
    act(() => announce('delete', { block_id: 'cell' }));
    const texts = () => screen.queryAllByRole<HTMLTextAreaElement>('textbox', { name: 'Unsent text' });
    await waitFor(() => expect(texts().map(({ value }) => value)).toEqual(['Text of mine, longer', 'I agree']));
    await userEvent.click(screen.getAllByRole('button', { name: 'Post as comment' })[0] as HTMLElement);
    // The edited comment no longer exists, so its text is posted as a new top-level one.
    expect(create.mock.calls.at(-1)?.[0]).toMatchObject({ content: 'Text of mine, longer', parent_comment_id: null });
    // The other draft is dropped instead of posted, after which no unsent text may be left.
    await userEvent.click(screen.getAllByRole('button', { name: 'Cancel' }).at(-1) as HTMLElement);
    await waitFor(() => expect(texts()).toEqual([]));
  });

  it('asks before it deletes', async () => {
    const remove = vi.spyOn(CommentService, 'deleteComment').mockRejectedValueOnce(new Error('offline'));
    render(<SignedInThread />);
    await screen.findByText('Text of mine');
    await userEvent.click(itemOf('Text of mine').getByRole('button', { name: 'Delete comment' }));
    const dialog = within(await screen.findByRole('alertdialog'));
    expect(dialog.getByText('Delete this comment and its replies? This action cannot be undone.')).toBeTruthy();
    await userEvent.click(dialog.getByRole('button', { name: 'Delete' }));
    await dialog.findByText('Could not delete your comment. Check your connection and try again.');
    // The dialog stays open after the failure with the focus on the same button, so a keyboard
    // user can try again at once.
    expect(document.activeElement).toBe(dialog.getByRole('button', { name: 'Delete' }));
    remove.mockResolvedValueOnce(true);
    await userEvent.click(dialog.getByRole('button', { name: 'Delete' }));
    await waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull());
    // One failed attempt and one that succeeded.
    expect(remove).toHaveBeenCalledTimes(2);
  });

  // The cases sit on both sides of a limit. 59 minutes is still counted in minutes and 60 makes an
  // hour. 6 days and 23 hours is 167 hours, one short of a week, and is rounded down to 6 days.
  // Exactly 7 days is no longer recent and gives the date.
  it.each([
    [59 * 60_000, '59m ago'],
    [60 * 60_000, '1h ago'],
    [(6 * 24 + 23) * 3_600_000, '6d ago'],
    [7 * 24 * 3_600_000, expect.stringMatching(/^April 27, 2026 /)],
  ])('says how old a comment of %d ms is', (age, expected) => {
    // Months count from 0, so this is noon on 4 May 2026, and a week earlier is 27 April.
    const now = new Date(2026, 4, 4, 12).getTime();
    expect(formatCommentTime(new Date(now - age).toISOString(), now)).toEqual(expected);
  });
});

describe('the "@" picker', () => {
  const target = (id: string): MentionTarget => ({ id, type: 'page', title: id, icon: null });

  it('moves with the keys, wherever they are pressed, and gives the chosen one', async () => {
    // Pages give three results to step through. Any other kind gives a single one named after the
    // kind and the query, so its title proves what was asked for.
    const search = vi
      .spyOn(MentionService, 'searchTargets')
      .mockImplementation(async (query, kind) =>
        kind === 'page' ? [target('a'), target('b'), target('c')] : [target(`${kind} ${query}`)],
      );
    const onSelect = vi.fn();
    const onClose = vi.fn();
    render(
      <MentionPopup pageId="here" query="x" position={{ top: 0, left: 0 }} onSelect={onSelect} onClose={onClose} />,
    );
    const selected = () => screen.getByRole('option', { selected: true }).textContent;
    await screen.findByRole('option', { name: 'a' });
    // Nothing in the popup has been focused. Three steps down from index 0 lead to 1, 2 and, by (2
    // + 1 + 3) % 3, back to 0.
    await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}');
    expect(selected()).toBe('a');
    // One step up from the first wraps to the last: (0 - 1 + 3) % 3 = 2.
    await userEvent.keyboard('{ArrowUp}');
    expect(selected()).toBe('c');
    // The kinds wrap in the same way, from Page backwards to Date.
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
    expect(screen.getByRole('tab', { name: 'Date' }).getAttribute('aria-selected')).toBe('true');
    await screen.findByRole('option', { name: 'date x' });
    expect(search).toHaveBeenLastCalledWith('x', 'date', 8, 'here');
    await userEvent.keyboard('{Enter}');
    expect(onSelect).toHaveBeenCalledWith(target('date x'));
    expect(onClose).toHaveBeenCalledTimes(1);
  });

  it('never shows the answer to an earlier text', async () => {
    // Keeps the resolver of each search under its query, so the test decides in which order the
    // answers arrive.
    const answers = new Map<string, (found: MentionTarget[]) => void>();
    vi.spyOn(MentionService, 'searchTargets').mockImplementation(
      (query) => new Promise((resolve) => answers.set(query, resolve)),
    );
    const popup = (query: string) => (
      <MentionPopup query={query} position={{ top: 0, left: 0 }} onSelect={() => {}} onClose={() => {}} />
    );
    const { rerender } = render(popup('old'));
    // The search starts only after a short delay. A new query before that would cancel the timer,
    // and "old" would never be asked for.
    await waitFor(() => expect(answers.has('old')).toBe(true));
    rerender(popup('new'));
    await waitFor(() => expect(answers.has('new')).toBe(true));
    await act(async () => answers.get('new')?.([target('new')]));
    // The earlier query is answered last, which is the order that would overwrite the newer
    // results if late answers were accepted.
    await act(async () => answers.get('old')?.([target('old')]));
    expect(screen.getAllByRole('option').map((option) => option.textContent)).toEqual(['new']);
  });
});

it('shows the pages that point here, in the page header only when there are some', async () => {
  const link = {
    source_page_id: 'p',
    source_block_id: 'b',
    source_page_title: '',
    source_page_icon: '🌿',
    link_type: 'mention',
  };
  const get = vi.spyOn(BacklinkService, 'getBacklinks').mockResolvedValue([]);
  vi.spyOn(BacklinkService, 'subscribeToBacklinks').mockReturnValue(() => {});
  const onNavigate = vi.fn();
  const { rerender, container } = render(<BacklinksPanel pageId="none" variant="pageHeader" />);
  // Lets the resolved request settle, so the empty container below is the outcome of loading and
  // not the moment before it.
  await act(async () => {});
  expect(container.textContent).toBe('');
  get.mockResolvedValue([link]);
  // The changed pageId makes the panel load again, this time with one link.
  rerender(<BacklinksPanel pageId="one" variant="pageHeader" onNavigate={onNavigate} />);
  await userEvent.click(await screen.findByRole('button', { name: '1 backlink', expanded: false }));
  // The link's title is empty, and the row shows "Untitled" in its place.
  await userEvent.click(screen.getByRole('button', { name: /Untitled.*Mentioned in/ }));
  expect(onNavigate).toHaveBeenCalledWith('p');

  // A page in the trash points nowhere.
  const readAgain = vi.spyOn(BacklinkService, 'invalidateCache').mockReturnValue();
  // The second argument of the latest subscription is its listener.
  const reportTrashed = vi.mocked(subscribeToTable).mock.lastCall?.[1];
  // Only "p" is the source of a link shown here. The change to "other" must not cause another
  // read.
  for (const id of ['other', 'p']) reportTrashed?.({ eventType: 'UPDATE', new: { id }, old: {} });
  expect(readAgain.mock.calls).toEqual([['one']]);
});
