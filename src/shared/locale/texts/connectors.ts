import type { Texts } from '../texts.ts';

/**
 * `connectors.status.` and a status, `connectors.failure.` and the code of a failure, `connectors.refused.`
 * and the reason of a change that was not made.
 */
export const connectorTexts = {
  'connectors.title': { en: 'Connectors', zh: '连接器' },
  'connectors.text': {
    en: 'Connectors give the agent tools of other programs and web services. They speak the Model Context Protocol (MCP).',
    zh: '连接器让助手可以使用其他程序和网络服务的工具。它们采用模型上下文协议（MCP）。',
  },
  'connectors.none': { en: 'No connectors yet', zh: '还没有连接器' },
  'connectors.add': { en: 'Add a connector', zh: '添加连接器' },
  'connectors.change': { en: 'Change “{name}”', zh: '更改“{name}”' },
  'connectors.connect': { en: 'Connect', zh: '连接' },
  'connectors.save': { en: 'Save', zh: '保存' },
  'connectors.edit': { en: 'Change', zh: '更改' },
  'connectors.remove': { en: 'Remove', zh: '移除' },
  'connectors.remove.title': { en: 'Remove “{name}”?', zh: '移除“{name}”？' },
  'connectors.remove.text': {
    en: 'The agent loses its tools, and its passwords are forgotten.',
    zh: '助手将无法再使用其工具，保存的密码也会删除。',
  },
  'connectors.more': { en: 'More for {name}', zh: '{name} 的更多操作' },
  'connectors.tool': { en: '{count} tool', zh: '{count} 个工具' },
  'connectors.tools': { en: '{count} tools', zh: '{count} 个工具' },

  'connectors.form.name': { en: 'Name', zh: '名称' },
  'connectors.form.nameMissing': { en: 'Give it a name.', zh: '请输入名称。' },
  'connectors.form.kind': { en: 'Where it runs', zh: '运行位置' },
  'connectors.form.program': { en: 'On this computer', zh: '本机程序' },
  'connectors.form.web': { en: 'On the web', zh: '网络服务' },
  'connectors.form.command': { en: 'Command', zh: '命令' },
  'connectors.form.command.hint': {
    en: 'Put quotes around words with blanks in them.',
    zh: '包含空格的内容请加引号。',
  },
  'connectors.form.argumentsKept': {
    en: 'Its arguments are kept and not shown, as they may hold passwords. To change them, write the whole command.',
    zh: '参数可能包含密码，因此不显示，但会保留。如需更改，请写出完整命令。',
  },
  'connectors.form.commandMissing': {
    en: 'Which program is to be started?',
    zh: '请输入要启动的程序。',
  },
  'connectors.form.quoteOpen': { en: 'A quote has no end.', zh: '引号没有成对。' },
  'connectors.form.url': { en: 'Address', zh: '地址' },
  'connectors.form.urlWrong': {
    en: 'Type an address that begins with https:// or http://.',
    zh: '请输入以 https:// 或 http:// 开头的地址。',
  },
  'connectors.form.variables': { en: 'Environment variables', zh: '环境变量' },
  'connectors.form.headers': { en: 'Headers', zh: '请求头' },
  'connectors.form.secretName': { en: 'Name', zh: '名称' },
  'connectors.form.secretValue': { en: 'Value of {name}', zh: '{name} 的值' },
  'connectors.form.secretValue.short': { en: 'Value', zh: '值' },
  'connectors.form.saved': { en: 'Saved', zh: '已保存' },
  'connectors.form.addSecret': { en: 'Add', zh: '添加' },
  'connectors.form.removeSecret': { en: 'Remove {name}', zh: '移除 {name}' },

  'connectors.status.disabled': { en: 'Off', zh: '已关闭' },
  'connectors.status.pending': { en: 'Connecting', zh: '连接中' },
  'connectors.status.connected': { en: 'Connected', zh: '已连接' },
  'connectors.status.failed': { en: 'Not working', zh: '连接失败' },
  'connectors.status.needs-auth': { en: 'Sign-in needed', zh: '需要授权' },
  'connectors.status.needs-setup': { en: 'Needs setup', zh: '需要设置' },

  'connectors.failure.authentication': {
    en: 'The server does not accept these credentials. Check its headers.',
    zh: '服务器不接受当前凭据，请检查请求头设置。',
  },
  'connectors.failure.timeout': {
    en: 'The server did not answer in time. NuvikWork keeps trying.',
    zh: '服务器未及时响应，努维办公会继续尝试。',
  },
  'connectors.failure.dns': {
    en: 'There is no server under this address. Check the address or your network.',
    zh: '找不到该地址对应的服务器，请检查地址或网络。',
  },
  'connectors.failure.connection_refused': {
    en: 'Nothing answers at this address. Start the server or check the address.',
    zh: '该地址没有响应，请启动服务器或检查地址。',
  },
  'connectors.failure.connection_reset': {
    en: 'The server broke off the connection. NuvikWork keeps trying.',
    zh: '服务器中断了连接，努维办公会继续尝试。',
  },
  'connectors.failure.tls': {
    en: 'The server’s certificate cannot be trusted. Check the address or your network.',
    zh: '服务器证书不受信任，请检查地址或网络。',
  },
  'connectors.failure.process_not_found': {
    en: 'There is no such program on this computer. Install it or check the command.',
    zh: '此电脑上没有该程序，请安装或检查命令。',
  },
  'connectors.failure.unknown': {
    en: 'The server does not work. What it says may help:',
    zh: '服务器无法正常工作，以下信息或有帮助：',
  },

  'connectors.refused.IDENTITY_CONNECTOR_CONFLICT': {
    en: 'You have a connector of this name. Choose another name.',
    zh: '已存在同名连接器，请换一个名称。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_NOT_FOUND': {
    en: 'This connector is gone.',
    zh: '该连接器已不存在。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_PROTECTED_FIELD': {
    en: 'This connector is managed for you and cannot be changed here.',
    zh: '该连接器由系统管理，无法在此修改。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_ACCESS_DENIED': {
    en: 'Your organisation does not allow this connector.',
    zh: '您的组织不允许使用该连接器。',
  },
} satisfies Texts;
