import type { Texts } from '../texts.ts';

/** Texts of the main window's frame. */
export const workbenchTexts = {
  'workbench.welcome': {
    en: 'An AI agent for your documents, files and everyday office work.',
    zh: '帮您处理文档、文件和日常办公事务的 AI 助手。',
  },
  'workbench.waitingForSignIn': { en: 'Waiting for you to sign in', zh: '等待登录' },
  'workbench.account': { en: 'Account: {name}', zh: '账号：{name}' },
  'workbench.sidebar': { en: 'Sidebar', zh: '侧边栏' },
  'workbench.toggleSidebar': { en: 'Show or hide the sidebar', zh: '显示或隐藏侧边栏' },
  'workbench.more': { en: 'More', zh: '更多' },
  'workbench.addToMessage': { en: 'Attach files and more', zh: '添加文件等内容' },
  'guide.title': { en: 'Help', zh: '帮助' },
  'guide.copy': { en: 'Copy this page', zh: '复制此页' },
  'guide.forIt.question': {
    en: 'Does somebody else look after your computer?',
    zh: '您的电脑由他人管理？',
  },
  'guide.forIt.open': { en: 'Send them this page', zh: '将此页发给对方' },
  'workbench.newTask': { en: 'New task', zh: '新任务' },
  'workbench.closed.title': { en: 'The application has closed', zh: '应用已关闭' },
  'workbench.closed.text': {
    en: 'Restart it to continue. Your tasks have been saved.',
    zh: '请重新启动应用以继续，您的任务已保存。',
  },
  'workbench.reload': { en: 'Reload', zh: '重新加载' },
  'edit.cut': { en: 'Cut', zh: '剪切' },
  'edit.copy': { en: 'Copy', zh: '复制' },
  'edit.paste': { en: 'Paste', zh: '粘贴' },
  'edit.pasteByKey': {
    en: 'The browser does not let this menu paste. Press {shortcut} instead.',
    zh: '浏览器不允许通过此菜单粘贴，请按 {shortcut}。',
  },
  'edit.selectAll': { en: 'Select all', zh: '全选' },
  'edit.copyLink': { en: 'Copy link', zh: '复制链接' },
} satisfies Texts;
