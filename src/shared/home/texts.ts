import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'cron.templates.watch': { en: 'Watch an example', zh: '观看示例' },
  'cron.templates': { en: 'Start from a template', zh: '从模板开始' },
  'cron.templates.more': { en: 'More templates', zh: '更多模板' },
  'cron.templates.chooseFolder': {
    en: 'The instructions speak of a folder. Choose which one.',
    zh: '指令中提到了文件夹，请选择是哪一个。',
  },
  'cron.templates.replace': {
    en: 'Replace what you have written?',
    zh: '要替换您已填写的内容吗？',
  },
  'cron.templates.replace.action': { en: 'Replace', zh: '替换' },
  'home.subjects': { en: 'Subjects', zh: '主题' },
  'home.subject.everyday': { en: 'Everyday', zh: '日常' },
  'home.subject.cases': { en: 'Examples', zh: '案例' },
  'home.subject.spotlights': { en: 'New', zh: '新功能' },
  'home.subject.featured': { en: 'From the market', zh: '来自市场' },
  'home.featured.unavailable': {
    en: 'The market does not offer this at the moment.',
    zh: '市场目前不提供此内容。',
  },
  'home.notice.close': { en: 'Hide “{title}”', zh: '隐藏“{title}”' },
  'home.announcement.badge': { en: 'New', zh: '新功能' },
  'home.announcement.highlight': { en: 'Now available', zh: '现已推出' },
  'home.announcement.close': { en: 'Later', zh: '稍后' },
  'home.activity.open': { en: 'Open in the browser', zh: '在浏览器中打开' },
} satisfies Texts;

/** Only the main process uses these. */
export const mainTexts = {
  'home.mobileDownload': { en: 'Get the app for your phone', zh: '获取手机应用' },
} satisfies Texts;
