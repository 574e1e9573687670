import type { Texts } from '../texts.ts';

/** Texts of the window with which support staff examine a running installation. */
export const taskManagerTexts = {
  'taskManager.title': { en: 'Task manager', zh: '任务管理器' },
  'taskManager.description': {
    en: 'Shows what the application is running. Support staff give you a code for it.',
    zh: '显示应用正在运行的内容。需要支持人员提供的代码。',
  },
  'taskManager.open': { en: 'Open', zh: '打开' },
  'taskManager.enterCode': { en: 'Enter code', zh: '输入代码' },
  'taskManager.code': { en: 'Code', zh: '代码' },
  'taskManager.codeExpired': {
    en: 'This code has expired. Ask for a new one.',
    zh: '此代码已过期，请索取新的代码。',
  },
  'taskManager.codeInvalid': {
    en: 'This code is not valid. Paste the whole code as you received it.',
    zh: '此代码无效。请粘贴您收到的完整代码。',
  },
  'taskManager.unavailable': {
    en: 'The task manager is not available in this installation.',
    zh: '此安装不提供任务管理器。',
  },
  'taskManager.processes': { en: 'Processes', zh: '进程' },
  'taskManager.pages': { en: 'Pages', zh: '页面' },
  'taskManager.logs': { en: 'Logs', zh: '日志' },
  'taskManager.process': { en: 'Process', zh: '进程' },
  'taskManager.role': { en: 'Role', zh: '用途' },
  'taskManager.pid': { en: 'PID', zh: 'PID' },
  'taskManager.cpu': { en: 'CPU', zh: 'CPU' },
  'taskManager.memory': { en: 'Memory', zh: '内存' },
  'taskManager.mainProcess': { en: 'main process', zh: '主进程' },
  'taskManager.devtools': { en: 'Developer tools', zh: '开发者工具' },
  'taskManager.devtoolsOf': { en: 'Developer tools: {name}', zh: '开发者工具：{name}' },
  'taskManager.devtoolsFailed': {
    en: 'The developer tools of this page could not be opened.',
    zh: '无法打开此页面的开发者工具。',
  },
  'taskManager.nodeDevtoolsFailed': {
    en: 'The developer tools of this process could not be opened.',
    zh: '无法打开此进程的开发者工具。',
  },
  'taskManager.addressTooLong': {
    en: 'The address is too long to show.',
    zh: '地址过长，无法显示。',
  },
  'taskManager.frame': { en: 'Frame', zh: '框架' },
  'taskManager.openFolderOf': { en: 'Open folder: {name}', zh: '打开文件夹：{name}' },
  'taskManager.log.app-session-log': { en: 'This launch', zh: '本次启动' },
  'taskManager.log.app-log': { en: 'Earlier launches', zh: '以往启动' },
  'taskManager.log.cli-project': { en: 'Agent data', zh: '助手数据' },
  'taskManager.log.cli-workspace': { en: 'Task folders', zh: '任务文件夹' },
  'taskManager.log.cli-projectless-task-folder': {
    en: 'Chosen task folder',
    zh: '所选任务文件夹',
  },
} satisfies Texts;
