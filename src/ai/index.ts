export { CHAT_PATH, chatSessionPath, openChat, openNewChat } from './chat/chatPaths';
export {
  CHAT_SESSIONS_UPDATED_EVENT,
  deleteChatSession,
  followChatSessions,
  listChatSessions,
} from './chat/chatSessionService';
export { LazyModelSelector as UniversalModelSelector } from './models/LazyModelSelector';
export { useModelOptions } from './models/useModelOptions';
export { OPEN_AI_SETTINGS } from './settings/openAiSettings';

/**
 * Each loader resolves to the component itself rather than its module. The import() runs when the
 * function is called, so nothing here pulls in the chat or the panels before somebody asks for
 * them.
 */
export const loadAIChat = async () => (await import('./chat/AIChat')).AIChat;
export const loadAISettingsPanel = async () => (await import('./settings/AISettingsPanel')).AISettingsPanel;
export const loadMindraProfilesPanel = async () => (await import('./mindras/MindraProfilesPanel')).MindraProfilesPanel;
