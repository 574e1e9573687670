import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'usageReports.title': { en: 'Privacy', zh: '隐私' },
  'usageReports.keywords': {
    en: 'usage data telemetry analytics statistics tracking metrics collector',
    zh: '使用数据 遥测 统计 跟踪 指标 分析',
  },
  'usageReports.switch': { en: 'Send usage data', zh: '发送使用数据' },
  'usageReports.switch.text': {
    en: 'Which functions you use, how fast they react, crashes, and your feedback on answers. Never your messages or files.',
    zh: '您使用的功能、响应速度、崩溃情况以及您对回答的反馈。绝不包含您的消息或文件。',
  },
  'usageReports.address': { en: 'Collector', zh: '收集服务器' },
  'usageReports.address.hint': {
    en: 'Where your company collects such data (an OpenTelemetry collector). Without an address, nothing leaves this computer.',
    zh: 'OpenTelemetry 收集服务器，例如贵公司的服务器。未填写地址时，任何数据都不会离开此电脑。',
  },
  'usageReports.address.preset': {
    en: 'If this stays empty, the data goes to {host}, which your organisation has set.',
    zh: '如果留空，数据将发送到贵组织设置的 {host}。',
  },
  'usageReports.address.malformed': {
    en: 'Enter an https address without a path. Only a collector on this computer may use http.',
    zh: '请输入不含路径的 https 地址。只有此电脑上的收集服务器可以使用 http。',
  },
  'usageReports.save': { en: 'Save', zh: '保存' },
  'usageReports.saved': { en: 'Saved', zh: '已保存' },
  'usageReports.status': { en: 'Last delivery', zh: '上次发送' },
  'usageReports.status.none': { en: 'Nothing has been sent yet.', zh: '尚未发送任何数据。' },
  'usageReports.status.arrived': { en: 'Received at {time}', zh: '已于 {time} 接收' },
  'usageReports.status.failed': {
    en: 'The collector does not take the data ({reason}). The application tries again later.',
    zh: '收集服务器未接收数据（{reason}）。应用稍后会重试。',
  },
  'usageReports.logs': { en: 'Requests for this computer’s logs', zh: '对此电脑日志的请求' },
  'usageReports.logs.text': {
    en: 'What happens when support asks for them through the service.',
    zh: '技术支持通过服务请求日志时的处理方式。',
  },
  'usageReports.logs.ask': { en: 'Ask me', zh: '询问我' },
  'usageReports.logs.always': { en: 'Always send', zh: '始终发送' },
  'usageReports.logs.never': { en: 'Never send', zh: '从不发送' },
  'usageReports.audit': { en: 'Your organisation’s records', zh: '贵组织的审计记录' },
  'usageReports.audit.user_log': { en: 'What you do', zh: '您的操作' },
  'usageReports.audit.agent_log': { en: 'What your agents do', zh: '助手的操作' },
} satisfies Texts;
