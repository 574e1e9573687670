import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'taskStatistics.title': { en: 'Statistics', zh: '统计信息' },
  'taskStatistics.loading': { en: 'Counting messages', zh: '正在统计消息' },
  'taskStatistics.messages': { en: 'Messages', zh: '消息' },
  'taskStatistics.questions': { en: 'From you', zh: '您发送的' },
  'taskStatistics.answers': { en: 'From the agent', zh: '助手发送的' },
  'taskStatistics.toolCalls': { en: 'Tool calls', zh: '工具调用' },
} satisfies Texts;
