import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'notificationCenter.title': { en: 'Notifications', zh: '通知' },
  'notificationCenter.unread': { en: 'Unread notifications: {count}', zh: '未读通知：{count}' },
  'notificationCenter.new': { en: 'New', zh: '新' },
  'notificationCenter.pinned': { en: 'Pinned', zh: '置顶' },
  'notificationCenter.empty': { en: 'No notifications', zh: '暂无通知' },
  'notificationCenter.empty.text': {
    en: 'Messages about your account appear here.',
    zh: '与您的账号有关的消息会显示在这里。',
  },
  'notificationCenter.offline': { en: 'No connection', zh: '无法连接' },
  'notificationCenter.offline.text': {
    en: 'Your notifications appear as soon as the connection is back.',
    zh: '连接恢复后，通知会自动显示。',
  },
  'notificationCenter.unsupported': {
    en: 'Update the application to read this message.',
    zh: '请更新应用以查看此消息。',
  },
  'notificationCenter.show': { en: 'Show', zh: '查看' },
} satisfies Texts;
