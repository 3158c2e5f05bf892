/*
 * Shows the given texts in a bare Slate editor, as a baseline to compare with.
 */
import { useState } from 'react';
import { createEditor, type Descendant } from 'slate';
import { Editable, Slate, withReact } from 'slate-react';

/** The editing framework as it comes, one paragraph a text. */
export function PlainEditor({ texts }: { texts: readonly string[] }) {
  // Kept in state so that a new render neither replaces the editor nor resets its text.
  const [editor] = useState(() => withReact(createEditor()));
  const [value] = useState<Descendant[]>(() => texts.map((text) => ({ type: 'rich-text-line', children: [{ text }] })));
  return (
    <Slate editor={editor} initialValue={value}>
      <Editable style={{ width: 720 }} />
    </Slate>
  );
}
