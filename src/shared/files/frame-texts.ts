import type { Texts } from '#shared/locale/texts.ts';

/** Only the main process uses these. */
export const mainTexts = {
  'frame.scripts': {
    en: 'This page has scripts. In this browser, they could send what the page shows, and what you type here, over the internet. The application’s own window prevents that.',
    zh: '此页面包含脚本。在此浏览器中，脚本可能会把页面显示的内容和您在此输入的内容发送到互联网。应用自己的窗口会阻止这种行为。',
  },
  'frame.scripts.run': { en: 'Run the scripts', zh: '运行脚本' },
} satisfies Texts;
