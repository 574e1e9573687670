import type { Texts } from '../texts.ts';

/** What people read before they allow something. */
export const permissionsTexts = {
  'permissions.subAgent': { en: 'A helper of the agent: {task}', zh: '子助手：{task}' },

  'permissions.command': { en: 'Run a command', zh: '运行命令' },
  'permissions.fileChange': { en: 'Write a file', zh: '写入文件' },
  'permissions.fileEdit': { en: 'Edit a file', zh: '编辑文件' },
  'permissions.fileRead': { en: 'Read a file outside this task', zh: '读取任务范围外的文件' },
  'permissions.folderSearch': {
    en: 'Search a folder outside this task',
    zh: '搜索任务范围外的文件夹',
  },
  'permissions.deletion': { en: 'Move files to the trash', zh: '将文件移到回收站' },
  'permissions.webPage': { en: 'Open a web page', zh: '打开网页' },
  'permissions.tool': { en: 'Use the tool “{tool}”', zh: '使用工具“{tool}”' },
  'permissions.connectorTool': {
    en: 'Use “{tool}” of the connector “{connector}”',
    zh: '使用连接器“{connector}”的“{tool}”',
  },

  'permissions.repeatedCall': {
    en: 'The agent has asked for exactly this {count} times in a row. It may be stuck.',
    zh: '助手已连续 {count} 次请求完全相同的操作，可能陷入了循环。',
  },
  'permissions.bulkDeletion': {
    en: 'Move {count} or more files to the trash',
    zh: '将至少 {count} 个文件移到回收站',
  },

  'permissions.promptRefused': {
    en: 'Your organisation does not allow this message. {reason}',
    zh: '您的组织不允许发送此消息。{reason}',
  },

  'permissions.taskFolder': { en: 'the folder of this task', zh: '此任务的文件夹' },
  'permissions.commandCoverage': {
    en: 'Exactly this command in the same folder, until you quit',
    zh: '退出应用前，允许在同一文件夹中运行完全相同的命令',
  },
  'permissions.fileChangeCoverage': {
    en: 'Writing files in {folder}, until you quit',
    zh: '退出应用前，允许在以下位置写入文件：{folder}',
  },
  'permissions.fileReadCoverage': {
    en: 'Reading files in {folder}, until you quit',
    zh: '退出应用前，允许读取以下位置的文件：{folder}',
  },
  'permissions.folderSearchCoverage': {
    en: 'Searching this folder, until you quit',
    zh: '退出应用前，允许搜索此文件夹',
  },
  'permissions.webPageCoverage': {
    en: 'Pages of {site}, until you quit',
    zh: '退出应用前，允许打开 {site} 的网页',
  },
  'permissions.toolCoverage': {
    en: 'Every use of this tool, until you quit',
    zh: '退出应用前，允许使用此工具',
  },
} satisfies Texts;
