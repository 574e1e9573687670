import type { Texts } from '#shared/locale/texts.ts';

/** What the main process says about command-line tools that the user adds. */
export const mainTexts = {
  'cliTools.npm.failed': {
    en: 'The parts that this tool needs could not be installed. Ask its maker for help.',
    zh: '无法安装此工具所需的组件，请联系工具的提供方。',
  },
  'cliTools.npm.incompatible': {
    en: 'This tool needs another version of Node.js than this application has. Ask its maker for another version of the tool.',
    zh: '此工具需要的 Node.js 版本与本应用自带的不同，请向提供方索取其他版本的工具。',
  },
  'cliTools.npm.network': {
    en: 'The parts that this tool needs could not be downloaded. Check the internet connection and try again.',
    zh: '无法下载此工具所需的组件。请检查网络连接后重试。',
  },
  'cliTools.npm.timeout': {
    en: 'Downloading the parts that this tool needs took too long. Try again later.',
    zh: '下载此工具所需的组件超时，请稍后重试。',
  },
  'cliTools.package.addressInvalid': {
    en: 'Enter an address that begins with https:// and holds no password.',
    zh: '请输入以 https:// 开头且不含密码的地址。',
  },
  'cliTools.package.commandTaken': {
    en: 'The command “{command}” belongs to another tool. Remove that one first.',
    zh: '命令“{command}”已被其他工具占用，请先移除该工具。',
  },
  'cliTools.package.damaged': {
    en: 'Files of this tool are missing. Add its ZIP file again.',
    zh: '此工具的文件缺失，请重新添加其 ZIP 文件。',
  },
  'cliTools.package.downloadFailed': {
    en: 'The tool could not be downloaded. The address must lead directly to a ZIP file of at most 200 MB.',
    zh: '无法下载此工具。地址必须直接指向不超过 200 MB 的 ZIP 文件。',
  },
  'cliTools.package.gone': {
    en: 'This tool was removed.',
    zh: '此工具已被移除。',
  },
  'cliTools.package.invalid': {
    en: 'This ZIP file holds no program for the agent. Ask its maker for the right file.',
    zh: '此 ZIP 文件中没有程序，请向提供方索取正确的文件。',
  },
  'cliTools.package.noProgram': {
    en: 'The program is missing from this ZIP file. It may hold only the source code. Ask its maker for the finished tool.',
    zh: '此 ZIP 文件中缺少程序，可能只包含源代码。请向提供方索取可直接使用的工具。',
  },
  'cliTools.package.onComputer': {
    en: '“{command}” is already installed on this computer, and the agent can use it as it is.',
    zh: '此电脑已安装“{command}”，助手可以直接使用。',
  },
} satisfies Texts;

/** The section of the connectors screen that shows every command-line tool. */
export const pageTexts = {
  'commandTools.title': { en: 'Programs', zh: '程序' },
  'commandTools.add': { en: 'Add a program', zh: '添加程序' },
  'commandTools.add.short': {
    en: 'From a ZIP file, which its maker gives you',
    zh: '使用提供方给您的 ZIP 文件',
  },
  'commandTools.add.text': {
    en: 'The agent runs the tool on this computer with your rights. Add only tools whose maker you trust.',
    zh: '助手会在此电脑上以您的权限运行该工具。请仅添加您信任的提供方的工具。',
  },
  'commandTools.install.title': { en: 'Add “{name}”?', zh: '添加“{name}”？' },
  'commandTools.add.address': { en: 'Web address of the ZIP file', zh: 'ZIP 文件的网址' },
  'commandTools.add.address.missing': {
    en: 'Enter the address, or choose a file.',
    zh: '请输入网址，或选择文件。',
  },
  'commandTools.add.file': { en: 'Choose a file instead', zh: '改为选择文件' },
  'commandTools.add.action': { en: 'Add', zh: '添加' },
  'commandTools.added': { en: '{name} was added.', zh: '已添加 {name}。' },
  'commandTools.reinstall': { en: 'Install again', zh: '重新安装' },
  'commandTools.update': { en: 'Update', zh: '更新' },
  'commandTools.remove.text': {
    en: 'The agent can no longer use it. Its settings and its sign-in are deleted from this computer.',
    zh: '助手将无法再使用它。其设置和登录信息会从此电脑中删除。',
  },
  'commandTools.signIn.title': { en: 'Sign in to {name}', zh: '登录 {name}' },
  'commandTools.signIn.scan': {
    en: 'Scan the code with the {name} app on your phone, and confirm there.',
    zh: '请使用手机上的{name}扫描二维码，并在手机上确认。',
  },
  'commandTools.signIn.code': { en: 'QR code for signing in to {name}', zh: '{name} 登录二维码' },
  'commandTools.signIn.open': { en: 'Open the sign-in page', zh: '打开登录页面' },
  'commandTools.signIn.page': {
    en: 'Open the sign-in page in your browser, and sign in there.',
    zh: '请在浏览器中打开登录页面并登录。',
  },
  'commandTools.signIn.enter': { en: 'Enter this code there:', zh: '在该页面输入以下代码：' },
  'commandTools.signIn.done': { en: 'Signed in to {name}.', zh: '已登录 {name}。' },
  'commandTools.status.not-installed': { en: 'Not installed', zh: '未安装' },
  'commandTools.status.installing': { en: 'Installing', zh: '正在安装' },
  'commandTools.status.checking': { en: 'Checking', zh: '正在检查' },
  'commandTools.status.signed-out': { en: 'Sign-in required', zh: '需要登录' },
  'commandTools.status.signing-in': { en: 'Signing in', zh: '正在登录' },
  'commandTools.status.ready': { en: 'Ready', zh: '就绪' },
  'commandTools.status.disabled': { en: 'Off', zh: '已关闭' },
  'commandTools.status.failed': { en: 'Does not work', zh: '无法使用' },
  'commandTools.status.unsupported': {
    en: 'Not available for this system',
    zh: '不支持此系统',
  },
} satisfies Texts;
