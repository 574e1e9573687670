import type { Texts } from '../texts.ts';

/** Texts of the tabs that show web sites beside a task. */
export const browserTabTexts = {
  'browser.page': { en: 'Web page', zh: '网页' },
  /** Heads the tabs of the user's own browser in the composer's menu. */
  'browser.openTabs': { en: 'Open in your browser', zh: '浏览器中打开的网页' },
  'browser.address': { en: 'Web address', zh: '网址' },
  'browser.blank': { en: 'Enter a web address above', zh: '请在上方输入网址' },
  'browser.invalidAddress': {
    en: 'This is not a web address. Enter one such as example.com.',
    zh: '这不是网址。请输入类似 example.com 的网址。',
  },
  'browser.stop': { en: 'Stop loading', zh: '停止加载' },
  'browser.openOutside': { en: 'Open in my browser', zh: '在我的浏览器中打开' },
  'browser.copyAddress': { en: 'Copy address', zh: '复制网址' },
  'browser.downloads': { en: 'Downloads', zh: '下载内容' },
  'browser.noDownloads': {
    en: 'Files that you download in this task appear here.',
    zh: '您在此任务中下载的文件会显示在这里。',
  },
  'browser.download.progress': { en: '{received} of {total}', zh: '{received} / {total}' },
  'browser.download.cancelled': { en: 'Cancelled', zh: '已取消' },
  'browser.download.failed': { en: 'The download failed', zh: '下载失败' },
  'browser.download.cancel': { en: 'Cancel the download of {name}', zh: '取消下载 {name}' },
  'browser.download.show': { en: 'Show {name} in its folder', zh: '在文件夹中显示 {name}' },
  'browser.unavailable': { en: 'This page can’t be shown here', zh: '无法在此处显示此网页' },
  'browser.unavailable.text': {
    en: 'The task may be open in another window.',
    zh: '此任务可能已在其他窗口中打开。',
  },
  'bridgeFrameClosed.title': { en: 'This page was closed', zh: '此页面已关闭' },
  'bridgeFrameClosed.description': {
    en: 'Its connection to the application has ended. Open it again to go on.',
    zh: '它与应用的连接已断开。重新打开即可继续。',
  },
  'bridgeFrameClosed.reopen': { en: 'Open again', zh: '重新打开' },
} satisfies Texts;
