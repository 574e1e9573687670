import type { Texts } from '#shared/locale/texts.ts';

/** What the command-line tools of WeCom and Lark say to the user. */
export const mainTexts = {
  'cliTools.notAllowed': {
    en: 'Your organisation does not allow this tool.',
    zh: '您的组织不允许使用此工具。',
  },
  'cliTools.notEnabled': { en: 'Switch the tool on first.', zh: '请先启用此工具。' },
  'cliTools.programMissing': {
    en: 'The tool’s program is missing or damaged. Install it again.',
    zh: '工具的程序缺失或已损坏，请重新安装。',
  },
  'cliTools.npmMissing': {
    en: 'npm is needed to install this tool. Install Node.js, which includes it, and try again.',
    zh: '安装此工具需要 npm。请先安装 Node.js（已包含 npm），然后重试。',
  },
  'cliTools.downloadFailed': {
    en: 'The tool could not be downloaded. Check the internet connection and try again.',
    zh: '无法下载此工具。请检查网络连接后重试。',
  },
  'cliTools.downloadDamaged': {
    en: 'The downloaded tool is not the expected one, so it was not installed.',
    zh: '下载的工具与预期不符，因此未安装。',
  },
  'cliTools.noAnswer': {
    en: 'The tool does not answer. Try again later.',
    zh: '工具没有响应，请稍后重试。',
  },
  'cliTools.signInExpired': {
    en: 'Nobody has confirmed the sign-in in time. Start it again.',
    zh: '登录未在规定时间内完成，请重新开始。',
  },
  'cliTools.signInInSettings': {
    en: 'The user must sign in first, under Add-ons > Connectors. Tell them so.',
    zh: '用户需要先在“扩展 > 连接器”中登录，请告知用户。',
  },
  'cliTools.wecom.notice': {
    en: 'With each request, WeCom’s tool tells WeCom the names of the programs that have started it.',
    zh: '企业微信的工具在每次请求时，会将启动它的程序名称告知企业微信。',
  },
  'cliTools.wecom.noQrCode': {
    en: 'WeCom has sent no QR code. Check the internet connection and try again.',
    zh: '未能获取企业微信二维码。请检查网络连接后重试。',
  },
  'cliTools.wecom.notAuthorized': {
    en: 'The QR code was scanned, but WeCom has not signed you in. Sign in again.',
    zh: '扫码流程已结束，但未检测到有效授权，请重新登录',
  },
  'cliTools.lark.notice': {
    en: 'With each request, Lark’s tool tells Lark this computer’s operating system and model.',
    zh: '飞书的工具在每次请求时，会将本机的操作系统和型号告知飞书。',
  },
  'cliTools.lark.notAuthorized': {
    en: 'Lark has not signed you in. Sign in again.',
    zh: '飞书未完成登录，请重新登录。',
  },
  'cliTools.lark.notSignedOut': {
    en: 'Lark’s tool could not delete its sign-in from this computer. Check the internet connection and remove it again.',
    zh: '飞书工具未能从本机删除登录信息。请检查网络连接，然后重新移除。',
  },
  'cliTools.lark.otherAccount': {
    en: 'You have confirmed with another Lark account. Sign in with the one that the agent should use.',
    zh: '您使用了另一个飞书账号进行确认。请使用助手应使用的账号重新登录。',
  },
  'cliTools.lark.refusedByNetwork': {
    en: 'Your network does not let Lark’s tool sign in. Try another network, or ask your administrator.',
    zh: '当前网络不允许飞书工具登录。请更换网络，或联系管理员。',
  },
} satisfies Texts;

/** The form with which a bot signs in to WeCom. */
export const pageTexts = {
  'commandTools.bot.choose': { en: 'Use a bot ID instead', zh: '改用 Bot ID' },
  'commandTools.bot.text': {
    en: 'In WeCom, the page of the bot shows its ID and its secret. Your administrator may have created it.',
    zh: '机器人的 ID 和 Secret 显示在企业微信的机器人页面中。该机器人可能由管理员创建。',
  },
  'commandTools.bot.id': { en: 'Bot ID', zh: 'Bot ID' },
  'commandTools.bot.idMissing': { en: 'Enter the bot ID.', zh: '请输入 Bot ID' },
  'commandTools.bot.secret': { en: 'Secret', zh: 'Secret' },
  'commandTools.bot.secretMissing': { en: 'Enter the secret.', zh: '请输入 Secret' },
} satisfies Texts;
