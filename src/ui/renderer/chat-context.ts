import { createContext, use } from 'react';

// What a chat offers to the views inside it. The chat adds its members here by declaration merging.
//
//   declare module '../chat-context.ts' { interface ChatContextValue { sessionId: string } }
export interface ChatContextValue {}

const ChatContext = createContext<ChatContextValue | undefined>(undefined);

export const ChatContextProvider = ChatContext.Provider;

export function useOptionalChatContext(): ChatContextValue | undefined {
  return use(ChatContext);
}

export function useChatContext(): ChatContextValue {
  const value = useOptionalChatContext();
  if (!value) throw new Error('useChatContext must be used within ChatContextProvider');
  return value;
}
