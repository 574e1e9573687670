import type { Texts } from '../texts.ts';

export const networkTexts = {
  'network.proxy.inUse': { en: 'Connecting through {proxy}', zh: '正在通过 {proxy} 连接' },
  'network.proxy.direct': { en: 'Connecting without a proxy', zh: '正在直接连接，未使用代理' },
  'network.proxy.systemDown': {
    en: 'The system proxy is not working, so connections are made without it.',
    zh: '系统代理不可用，已改为直接连接。',
  },
  'network.proxy.unusable': {
    en: 'The proxy can’t be used, so nothing is sent. Enter its address again.',
    zh: '代理无法使用，请求不会发出。请重新输入代理地址。',
  },
  'network.proxy.restartNote': {
    en: 'A change applies at once. Web pictures and sign-in windows follow it after a restart.',
    zh: '更改立即生效。网页图片和登录窗口将在重启后使用新设置。',
  },
  'network.settings': { en: 'Network settings', zh: '网络设置' },
  'network.deployment': { en: 'Service environment', zh: '服务环境' },
  'network.deployment.text': {
    en: 'For testing. Switching stops running tasks and restarts the application.',
    zh: '仅供测试。切换会停止正在运行的任务并重启应用。',
  },
  'network.deployment.restart': { en: 'Switch and restart', zh: '切换并重启' },

  'networkDiagnostics.entryTitle': { en: 'Network diagnostics', zh: '网络诊断' },
  'networkDiagnostics.entryDescription': {
    en: 'Find out where a connection fails.',
    zh: '查看连接在哪一步出现问题。',
  },
  'networkDiagnostics.entryButton': { en: 'Check connection', zh: '检查连接' },
  'networkDiagnostics.again': { en: 'Check again', zh: '重新检查' },
  'networkDiagnostics.statusChecking': { en: 'Checking…', zh: '正在检查…' },
  'networkDiagnostics.statusReachable': { en: 'OK, {ms} ms', zh: '正常，{ms} 毫秒' },
  'networkDiagnostics.status.failed': { en: 'Failed', zh: '失败' },
  'networkDiagnostics.status.partial': { en: 'Partly working', zh: '部分可用' },
  'networkDiagnostics.status.incomplete': { en: 'Not checked in time', zh: '未能及时检查' },
  'networkDiagnostics.advisory.httpdnsUnavailable': {
    en: 'The second way to look up addresses does not work, which makes no difference here.',
    zh: '备用的地址解析方式不可用，但不影响使用。',
  },
  'networkDiagnostics.kind.runtime': { en: 'Agent service', zh: '助手服务' },
  'networkDiagnostics.kind.core-api': { en: 'Account service', zh: '账号服务' },
  'networkDiagnostics.kind.content-api': { en: 'Content service', zh: '内容服务' },
  'networkDiagnostics.kind.infer': { en: 'Model service', zh: '模型服务' },
  'networkDiagnostics.kind.im-gateway': { en: 'Messaging service', zh: '消息服务' },
  'networkDiagnostics.kind.download': { en: 'Downloads', zh: '下载服务' },
  'networkDiagnostics.kind.custom': { en: 'Your model’s server', zh: '您的模型服务器' },
  'networkDiagnostics.step.proxy_tcp_connect': { en: 'Connect to the proxy', zh: '连接代理' },
  'networkDiagnostics.step.proxy_e2e_fetch': {
    en: 'Send a request through the proxy',
    zh: '通过代理发送请求',
  },
  'networkDiagnostics.step.system_dns': {
    en: 'Look up the server’s address',
    zh: '解析服务器地址',
  },
  'networkDiagnostics.step.ping_endpoint': {
    en: 'Get a response from the server',
    zh: '获取服务器响应',
  },
  'networkDiagnostics.advice.proxyDown': {
    en: 'The proxy does not respond. Check its address and port, and that it is running.',
    zh: '代理无响应。请检查地址和端口，并确认代理已启动。',
  },
  'networkDiagnostics.advice.proxyRefuses': {
    en: 'The proxy did not pass the request on. Check its user name and password, and that it allows this server.',
    zh: '代理未转发请求。请检查用户名和密码，并确认代理允许访问此服务器。',
  },
  'networkDiagnostics.advice.name': {
    en: 'The server’s name was not found. You may be offline, or your network may need a proxy.',
    zh: '找不到服务器。电脑可能未联网，或当前网络需要代理。',
  },
  'networkDiagnostics.advice.noAnswer': {
    en: 'The server does not respond. It may be down, or a firewall may block it.',
    zh: '服务器无响应，可能已停止运行或被防火墙拦截。',
  },
  'networkDiagnostics.advice.certificate': {
    en: 'The secure connection failed. Check your computer’s clock, or ask your administrator about your company’s certificate.',
    zh: '安全连接失败。请检查电脑时间，或向管理员咨询公司证书。',
  },
  'networkDiagnostics.advice.server': {
    en: 'The server was reached but reported an error. Try again later.',
    zh: '已连接到服务器，但服务器返回了错误。请稍后重试。',
  },
  'networkDiagnostics.advice.blocked': {
    en: 'Your company’s security gateway blocks this server. Ask your administrator to allow it.',
    zh: '公司的安全网关拦截了此服务器。请联系管理员放行。',
  },
} satisfies Texts;
