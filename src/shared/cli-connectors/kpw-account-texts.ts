import type { Texts } from '#shared/locale/texts.ts';

/** What the workspace tool says about its account and about permissions that a command needs. */
export const mainTexts = {
  'connectorMessage.kpw.siteChanged': {
    en: 'The Tamblo service has changed meanwhile. Try again.',
    zh: '坦博服务站点已变更，请重试。',
  },
  'kpw.organization': { en: 'Your organisation', zh: '您的组织' },
  'kpw.notInstalled': {
    en: 'The tool is not installed. Install it under Add-ons > Connectors first.',
    zh: 'KPW 未安装，请先启用坦博连接器',
  },
  'kpw.accountChanged': {
    en: 'The account or organisation has changed. Start the sign-in again.',
    zh: '账号或组织已切换，请重新发起坦博登录',
  },
  'kpw.signedIn': { en: 'Signed in.', zh: '已登录' },
  'kpw.signedOut': { en: 'Signed out.', zh: '已登出' },
  'kpw.signInPageRefused': {
    en: 'The tool wants to open a page that is not the sign-in page of its service.',
    zh: '工具要打开的页面不是其服务的登录页面。',
  },
  'kpw.signInFailed': {
    en: 'The service has not signed you in. Sign in again.',
    zh: '登录未完成，请重新登录。',
  },
  'connectorMessage.kpw.receiptCommandBlocked': {
    en: 'The application manages the account of this tool, so commands cannot show or change it. The user can, under Add-ons > Connectors.',
    zh: '此工具的账号由应用管理，命令不能查看或更改。用户可在“扩展 > 连接器”中操作。',
  },
  'kpw.pat.title': { en: 'Permission', zh: '权限' },
  'kpw.pat.question': {
    en: 'The agent’s command needs a permission that you have not given: {permission}.',
    zh: '助手的命令需要您尚未授予的权限：{permission}。',
  },
  'kpw.pat.command': { en: 'Command: {command}', zh: '命令：{command}' },
  'kpw.pat.grant.once': { en: 'Allow once', zh: '仅允许本次' },
  'kpw.pat.grant.session': { en: 'Allow for this session', zh: '本次会话内允许' },
  'kpw.pat.grant.permanent': { en: 'Always allow', zh: '始终允许' },
  'kpw.pat.cancel': { en: 'Don’t allow', zh: '不允许' },
} satisfies Texts;
