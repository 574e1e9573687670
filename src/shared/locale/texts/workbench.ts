import type { Texts } from '../texts.ts';

/** The frame of the main window. */
export const workbenchTexts = {
  'workbench.welcome': {
    en: 'Get documents, mail and research done together with an agent.',
    zh: '与智能助手一起完成文档、邮件和资料整理。',
  },
  'workbench.waitingForBrowser': { en: 'Waiting for your browser', zh: '等待浏览器中的登录' },
  'workbench.account': { en: 'Account: {name}', zh: '账号：{name}' },
  'workbench.sidebar': { en: 'Sidebar', zh: '侧边栏' },
  'workbench.toggleSidebar': { en: 'Show or hide the sidebar', zh: '显示或隐藏侧边栏' },
  'workbench.newTask': { en: 'New task', zh: '新任务' },
  'workbench.closed.title': { en: 'The application has closed', zh: '应用已关闭' },
  'workbench.closed.text': {
    en: 'Start it again to go on. Your tasks are saved.',
    zh: '请重新启动应用以继续，您的任务已保存。',
  },
  'workbench.reload': { en: 'Reload the window', zh: '重新加载窗口' },
} satisfies Texts;
