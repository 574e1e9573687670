import type { Texts } from '../texts.ts';

/** The texts of suggestions, quotes, the context meter, widgets and the skill tool. */
export const turnAidTexts = {
  'suggestion.use': { en: 'Use the suggestion: {text}', zh: '使用建议：{text}' },
  'suggestion.setting': { en: 'Suggest a next message', zh: '建议下一条消息' },
  'suggestion.setting.text': {
    en: 'After each answer, a short extra request asks the model what you might want next.',
    zh: '每次回答后，会额外向模型发送一个简短请求，预测你接下来的需求。',
  },
  'annotation.quote': { en: 'Quote', zh: '引用' },
  'annotation.answer': { en: 'Earlier answer', zh: '之前的回答' },
  'context.used': { en: 'Context: {percent}% used', zh: '上下文：已使用 {percent}%' },
  'context.tokens': { en: '{used} of {all} tokens', zh: '{used} / {all} 个 token' },
  'context.instructions': { en: 'Instructions', zh: '系统指令' },
  'context.tools': { en: 'Basic tools', zh: '基础工具' },
  'context.moreTools': { en: 'Other tools and connectors', zh: '其他工具和连接器' },
  'context.messages': { en: 'Messages and files', zh: '消息和文件' },
  'context.explanation': {
    en: 'This is how much the model can keep in mind. When it is full, earlier messages are summarised.',
    zh: '这是模型一次能记住的内容量。用满后，较早的消息会被自动总结。',
  },
  'chat.step.drawWidget': { en: 'Prepared a visual', zh: '已准备图示' },
  'chat.step.drawWidget.now': { en: 'Preparing a visual', zh: '正在准备图示' },
  'chat.step.drawWidget.request': { en: 'Prepare a visual', zh: '准备图示' },
  'chat.step.manageSkill': { en: 'Changed a skill', zh: '已更改技能' },
  'chat.step.manageSkill.now': { en: 'Changing a skill', zh: '正在更改技能' },
  'chat.step.manageSkill.request': { en: 'Change a skill', zh: '更改技能' },
} as const satisfies Texts;
