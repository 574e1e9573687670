import type { Texts } from '../texts.ts';

/** Texts of the switch with which the user lets agents operate the application. */
export const selfControlQuestionTexts = {
  'selfControl.setting.title': { en: 'Control of this application', zh: '控制本应用' },
  'selfControl.setting.text': {
    en: 'The agent can change settings when you ask it to, for example the theme. It asks before it opens a page or switches a connector off.',
    zh: '助手可按您的要求更改设置，例如主题。打开页面或关闭连接器之前会先询问您。',
  },
} satisfies Texts;
