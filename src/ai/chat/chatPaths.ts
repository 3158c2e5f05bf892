export const CHAT_PATH = '/ai-chat';

export const chatSessionPath = (sessionId: string): string => `${CHAT_PATH}?session=${encodeURIComponent(sessionId)}`;

/** The time makes each such address a new one, so that it also works from the chat page itself. */
export const newChatPath = (): string => `${CHAT_PATH}?newChat=true&ts=${Date.now()}`;
