/** What the AI can do with a page, and what each operation is called. */
export const AI_OPERATION_LABELS = {
  ask_ai: 'Ask AI',
  summarize_page: 'Summarize Page',
  continue_writing: 'Continue Writing',
  improve_writing: 'Improve Writing',
  extract_action_items: 'Find Action Items',
  create_outline: 'Create Outline',
  find_questions: 'Find Open Questions',
} as const;

export type PageAiOperation = keyof typeof AI_OPERATION_LABELS;

export const isPageAiOperation = (name: unknown): name is PageAiOperation =>
  typeof name === 'string' && Object.hasOwn(AI_OPERATION_LABELS, name);
