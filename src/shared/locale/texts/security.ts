import type { Texts } from '../texts.ts';

/** Texts of the security settings. */
export const securityTexts = {
  'securityCenter.title': { en: 'Security', zh: '安全' },
  'securityCenter.intro': {
    en: 'Choose what protects your files while the agent works. Changes apply from your next message.',
    zh: '选择助手工作时如何保护您的文件。更改将从您的下一条消息起生效。',
  },
  'securityCenter.enabled': { en: 'On', zh: '已开启' },
  'securityCenter.settings.managedForceEnable': {
    en: 'Your organisation requires “{feature}”',
    zh: '您的组织要求开启“{feature}”',
  },
  'securityCenter.settings.managedDisable': {
    en: 'Your organisation has switched off “{feature}”',
    zh: '您的组织已关闭“{feature}”',
  },
  'securityCenter.sandbox.title': { en: 'Sandbox', zh: '沙箱' },
  'securityCenter.sandbox.description': {
    en: 'The agent’s commands can change only the task’s folders, and cannot see your keys or this app’s data. The agent has to ask for anything more.',
    zh: '助手的命令只能修改任务的文件夹，无法看到您的密钥或本应用的数据。如需更多权限，助手必须先提出请求。',
  },
  'securityCenter.sandbox.untried': {
    en: 'On this system, nothing confines the agent’s commands by default: they run with all your rights, so read them before you approve them. The sandbox has not been tried here yet.',
    zh: '在此系统上，助手的命令默认不受限制，会以您的全部权限运行，请在批准前仔细阅读。沙箱尚未在此系统上经过测试。',
  },
  'securityCenter.sandbox.switchedOn': {
    en: 'Programs that the agent runs can change files only in the folders of their task.',
    zh: '助手运行的程序只能修改其任务文件夹中的文件。',
  },
  'securityCenter.sandbox.failed': {
    en: 'The sandbox setting could not be changed.',
    zh: '无法更改沙箱设置。',
  },
  'securityCenter.sandbox.unavailable': {
    en: 'The sandbox is not available on this computer.',
    zh: '此电脑上无法使用沙箱。',
  },
  'securityCenter.sandbox.commandsRefused': {
    en: 'Until then, the agent cannot run commands.',
    zh: '在此之前，助手无法运行命令。',
  },
  'securityCenter.sandbox.command': { en: 'Run this in a terminal:', zh: '请在终端中运行：' },
  'securityCenter.sandbox.details': { en: 'Details: {reason}', zh: '详情：{reason}' },
  'securityCenter.sandbox.elevation': {
    en: 'Setting up the sandbox needs administrator rights. Windows will ask you to confirm.',
    zh: '设置沙箱需要管理员权限，Windows 会请您确认。',
  },
  'securityCenter.sandbox.setUp': { en: 'Set up', zh: '设置' },
  'securityCenter.sandbox.notNow': { en: 'Not now', zh: '暂不' },
  'securityCenter.strictRead.title': { en: 'Restrict reading', zh: '限制读取' },
  'securityCenter.strictRead.description': {
    en: 'The agent also has to ask before it reads ordinary files outside the task’s folders, unless it has full access.',
    zh: '除非拥有完全访问权限，否则助手读取任务文件夹之外的普通文件前也必须先询问。',
  },
  'securityCenter.hostPrograms.title': { en: 'Programs outside the sandbox', zh: '沙箱外的程序' },
  'securityCenter.hostPrograms.description': {
    en: 'Some programs, such as browsers, work only outside the sandbox. Those listed here run there with all your rights.',
    zh: '浏览器等程序只能在沙箱外运行。此处列出的程序将以您的全部权限在沙箱外运行。',
  },
  'securityCenter.hostPrograms.add': { en: 'Add a program', zh: '添加程序' },
  'securityCenter.hostPrograms.remove': { en: 'Remove {name}', zh: '移除 {name}' },
  'securityCenter.hostPrograms.untrusted': {
    en: 'This program cannot run outside the sandbox. Windows programs must be in “Program Files”, where only administrators can change them.',
    zh: '此程序无法在沙箱外运行。Windows 程序必须位于只有管理员才能更改的“Program Files”中。',
  },
  'securityCenter.hostPrograms.unreadable': {
    en: 'This list is damaged or comes from a newer version, so no program runs outside the sandbox.',
    zh: '此列表已损坏或来自更新的版本，因此没有程序会在沙箱外运行。',
  },
  'securityCenter.hostPrograms.reset': { en: 'Reset the list', zh: '重置列表' },
} satisfies Texts;
