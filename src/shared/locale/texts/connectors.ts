import type { Texts } from '../texts.ts';

/**
 * Texts of the connector screens. Some keys are built at run time: `connectors.status.<status>`,
 * `connectors.failure.<code>` and `connectors.refused.<reason>`.
 */
export const connectorTexts = {
  'computerUse.group': { en: 'Built in', zh: '内置' },
  'computerUse.title': { en: 'Computer use', zh: '电脑操作' },
  'computerUse.text': {
    en: 'Lets the agent see your screen and operate your apps with the mouse and keyboard.',
    zh: '允许助手查看屏幕，并用鼠标和键盘操作你的应用。',
  },
  'computerUse.starting': { en: 'Downloading and starting…', zh: '正在下载并启动…' },
  'computerUse.failed': {
    en: 'Computer use could not be set up. Check your internet connection and try again, or ask your administrator.',
    zh: '无法启用电脑操作。请检查网络连接后重试，或联系管理员。',
  },
  'computerUse.notRunning': {
    en: 'It is switched on, but not running.',
    zh: '已开启，但未在运行。',
  },
  'computerUse.active': { en: 'The agent is operating your computer', zh: '助手正在操作你的电脑' },
  'computerUse.lost': {
    en: 'Computer use has stopped. Reconnect it in Settings, Connectors.',
    zh: '电脑操作已停止。请在“设置”的“连接器”中重新连接。',
  },
  'computerUse.platform_unsupported': {
    en: 'Not supported on this system. It needs macOS or Windows.',
    zh: '此系统不支持，需要 macOS 或 Windows。',
  },
  'computerUse.architecture_unsupported': {
    en: 'Not supported on this processor.',
    zh: '不支持此处理器。',
  },
  'computerUse.macos_version_unsupported': {
    en: 'It needs macOS 14 or later.',
    zh: '需要 macOS 14 或更高版本。',
  },
  'connectors.title': { en: 'Connectors', zh: '连接器' },
  'connectors.text': {
    en: 'Connectors let the agent use other apps and web services through the Model Context Protocol (MCP).',
    zh: '连接器让助手可以通过模型上下文协议（MCP）使用其他应用和网络服务。',
  },
  'connectors.none': { en: 'No connectors yet', zh: '还没有连接器' },
  'connectors.add': { en: 'Add a connector', zh: '添加连接器' },
  'connectors.change': { en: 'Edit “{name}”', zh: '编辑“{name}”' },
  'connectors.connect': { en: 'Connect', zh: '连接' },
  'connectors.save': { en: 'Save', zh: '保存' },
  'connectors.edit': { en: 'Edit', zh: '编辑' },
  'connectors.reconnect': { en: 'Reconnect', zh: '重新连接' },
  'connectors.remove': { en: 'Remove', zh: '移除' },
  'connectors.remove.title': { en: 'Remove “{name}”?', zh: '移除“{name}”？' },
  'connectors.remove.text': {
    en: 'The agent will no longer be able to use its tools, and its saved credentials will be deleted.',
    zh: '助手将无法再使用其工具，已保存的凭据也会删除。',
  },
  'connectors.more': { en: 'More options for {name}', zh: '{name} 的更多操作' },
  'connectors.tools': { en: { one: '{count} tool', other: '{count} tools' }, zh: '{count} 个工具' },
  'connectors.toolsOf': { en: 'Tools of {name}', zh: '{name} 的工具' },

  'connectors.form.name': { en: 'Name', zh: '名称' },
  'connectors.form.nameMissing': { en: 'Enter a name.', zh: '请输入名称。' },
  'connectors.form.kind': { en: 'Connection type', zh: '连接类型' },
  'connectors.form.program': { en: 'Local program', zh: '本机程序' },
  'connectors.form.web': { en: 'Web service', zh: '网络服务' },
  'connectors.form.command': { en: 'Command', zh: '命令' },
  'connectors.form.command.hint': {
    en: 'Put quotes around arguments that contain spaces.',
    zh: '包含空格的参数请加引号。',
  },
  'connectors.form.argumentsKept': {
    en: 'Saved arguments are hidden because they may contain passwords. To change them, enter the full command.',
    zh: '已保存的参数可能包含密码，因此已隐藏。如需更改，请输入完整命令。',
  },
  'connectors.form.commandMissing': { en: 'Enter a command.', zh: '请输入命令。' },
  'connectors.form.quoteOpen': { en: 'A closing quote is missing.', zh: '缺少右引号。' },
  'connectors.form.url': { en: 'URL', zh: 'URL' },
  'connectors.form.urlWrong': {
    en: 'Enter a URL that starts with https:// or http://.',
    zh: '请输入以 https:// 或 http:// 开头的 URL。',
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
  'connectors.status.unhealthy': { en: 'Not responding', zh: '无响应' },
  'connectors.status.failed': { en: 'Connection failed', zh: '连接失败' },
  'connectors.status.needs-auth': { en: 'Sign-in required', zh: '需要授权' },
  'connectors.status.needs-setup': { en: 'Setup required', zh: '需要设置' },

  'connectors.failure.authentication': {
    en: 'The server rejected the credentials. Check the connector’s headers.',
    zh: '服务器不接受当前凭据，请检查请求头设置。',
  },
  'connectors.failure.timeout': {
    en: 'The connection timed out. Retrying automatically.',
    zh: '连接超时，正在自动重试。',
  },
  'connectors.failure.dns': {
    en: 'Server not found. Check the URL and your connection.',
    zh: '找不到服务器，请检查 URL 和网络连接。',
  },
  'connectors.failure.connection_refused': {
    en: 'The server refused the connection. Check that it is running and that the URL is correct.',
    zh: '服务器拒绝连接，请确认服务器已启动且 URL 正确。',
  },
  'connectors.failure.connection_reset': {
    en: 'The server closed the connection. Retrying automatically.',
    zh: '服务器中断了连接，正在自动重试。',
  },
  'connectors.failure.tls': {
    en: 'The server’s certificate is not trusted. Check the URL and your network.',
    zh: '服务器证书不受信任，请检查 URL 和网络。',
  },
  'connectors.failure.process_not_found': {
    en: 'Program not found. Install it or check the command.',
    zh: '找不到该程序，请安装或检查命令。',
  },
  'connectors.failure.unknown': { en: 'The server reported an error:', zh: '服务器报告了错误：' },

  'connectors.refused.IDENTITY_CONNECTOR_CONFLICT': {
    en: 'A connector with this name already exists. Choose another name.',
    zh: '已存在同名连接器，请换一个名称。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_NOT_FOUND': {
    en: 'This connector no longer exists.',
    zh: '该连接器已不存在。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_PROTECTED_FIELD': {
    en: 'This connector is managed for you and can’t be edited.',
    zh: '该连接器由系统管理，无法编辑。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_ACCESS_DENIED': {
    en: 'Your organisation does not allow this connector.',
    zh: '您的组织不允许使用该连接器。',
  },
} satisfies Texts;
