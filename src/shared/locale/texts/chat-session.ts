import type { Texts } from '../texts.ts';

/** What the main process says about running and waiting messages. */
export const chatSessionTexts = {
  'chatSession.stopUnconfirmed': {
    en: 'The agent did not stop in time. Something it started may still be running.',
    zh: '助手未能及时停止，它启动的操作可能仍在运行。',
  },
  'chatSession.answerNotStored': {
    en: 'This answer could not be saved. Check whether the disk is full.',
    zh: '此回答未能保存，请检查磁盘空间是否已满。',
  },
  'chatSession.startFailed': {
    en: 'Your message could not be sent. It is still there: resume the queue to try again.',
    zh: '消息未能发送，但仍已保留。请继续队列以重试。',
  },
  'chatSession.nothingToCompact': {
    en: 'There is nothing to shorten yet.',
    zh: '目前没有可压缩的内容。',
  },
} satisfies Texts;
