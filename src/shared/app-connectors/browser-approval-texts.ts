import type { Texts } from '../locale/texts.ts';

/** What the user reads before an agent acts in their browser. */
export const mainTexts = {
  'browser.approve.click': { en: 'Click {element}?', zh: '点击{element}？' },
  'browser.approve.fillIn': { en: 'Fill in {element}?', zh: '填写{element}？' },
  'browser.approve.fillInForm': {
    en: { one: 'Fill in {count} field?', other: 'Fill in {count} fields?' },
    zh: '填写 {count} 个字段？',
  },
  'browser.approve.pressKey': { en: 'Press {key} in {element}?', zh: '在{element}中按 {key}？' },
  'browser.approve.page': { en: 'Page', zh: '页面' },
  'browser.approve.address': { en: 'Address', zh: '网址' },
  'browser.approve.sends': {
    en: 'The website gets what is filled in.',
    zh: '该网站会收到所填写的内容。',
  },
} satisfies Texts;
