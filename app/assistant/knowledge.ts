/**
 * Tells a model, in one Chinese sentence, that it is Quilvane's built-in assistant.
 */
export const AI_KNOWLEDGE_BASE = '你是 Quilvane 内置的 AI 助手。';
