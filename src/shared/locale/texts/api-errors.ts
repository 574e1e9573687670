import type { Texts } from '../texts.ts';

/** What a failed turn says, by the key of its error, and the button that helps. */
export const apiErrorTexts = {
  'error.unknown.title': { en: 'Something went wrong', zh: '出现了问题' },
  'error.unknown.message': {
    en: 'The answer could not be finished. Please try again.',
    zh: '回答未能完成，请重试。',
  },
  'error.105.title': { en: 'Please sign in again', zh: '请重新登录' },
  'error.105.message': {
    en: 'Your sign-in has expired. Your conversation is kept.',
    zh: '登录已过期，对话内容会保留。',
  },
  'error.400.title': { en: 'The model did not accept this conversation', zh: '模型未接受此对话' },
  'error.400.message': {
    en: 'Something in it cannot be processed. Continue in a new task.',
    zh: '对话中有无法处理的内容，请在新任务中继续。',
  },
  'error.402.title': { en: 'Your credits are used up', zh: '额度已用完' },
  'error.402.message': {
    en: 'The task goes on as soon as there are credits again.',
    zh: '额度恢复后即可继续任务。',
  },
  'error.403.title': { en: 'You have no access to this', zh: '没有访问权限' },
  'error.403.message': {
    en: 'Ask the administrator of your organisation to allow it.',
    zh: '请联系组织管理员开通权限。',
  },
  'error.404.title': { en: 'This model is not available', zh: '该模型不可用' },
  'error.404.message': {
    en: 'Choose another model and send your message again.',
    zh: '请选择其他模型后重新发送。',
  },
  'error.406.title': { en: 'The model cannot answer this', zh: '模型无法回答此内容' },
  'error.406.message': {
    en: 'The content is outside what it may talk about. Continue in a new task.',
    zh: '内容超出模型可讨论的范围，请在新任务中继续。',
  },
  'error.415.title': { en: 'The model cannot read this file', zh: '模型无法读取该文件' },
  'error.415.message': {
    en: 'Start a new task and attach the file in another format.',
    zh: '请新建任务，并以其他格式添加该文件。',
  },
  'error.424.title': { en: 'The agent could not go on', zh: '助手无法继续' },
  'error.424.message': {
    en: 'Something that it needs has failed. Please try again.',
    zh: '所需的服务出现故障，请重试。',
  },
  'error.428.title': { en: 'Your model server is not connected yet', zh: '模型服务器尚未连接好' },
  'error.428.message': { en: '{reason}', zh: '{reason}' },
  'error.429.title': { en: 'Too many requests', zh: '请求过于频繁' },
  'error.429.message': { en: 'Wait a moment, then try again.', zh: '请稍候再试。' },
  'error.10404.title': { en: 'The folder of this task is gone', zh: '找不到此任务的文件夹' },
  'error.10404.message': {
    en: 'Put it back where it was, then try again. Or start a new task in another folder.',
    zh: '请将文件夹放回原处后重试，或在其他文件夹中新建任务。',
  },
  'error.10408.title': { en: 'The model took too long', zh: '模型响应超时' },
  'error.10408.message': {
    en: 'No answer came in time. Please try again.',
    zh: '未能及时收到回答，请重试。',
  },
  'error.10409.title': { en: 'No connection to the model', zh: '无法连接到模型' },
  'error.10409.message': {
    en: 'Check your network or proxy, then send your message again.',
    zh: '请检查网络或代理设置，然后重新发送。',
  },
  'error.10413.title': { en: 'An image is too large', zh: '图片过大' },
  'error.10413.message': {
    en: 'Start a new task and attach a smaller image.',
    zh: '请新建任务，并添加较小的图片。',
  },
  'error.10414.title': { en: 'The images are too large to send', zh: '图片过大，无法发送' },
  'error.10414.message': {
    en: 'Send fewer or smaller images at once.',
    zh: '请减少图片数量，或使用较小的图片。',
  },
  'error.10500.title': { en: 'The service has a problem', zh: '服务出现问题' },
  'error.10500.message': {
    en: 'This is not your fault. Please try again.',
    zh: '这不是您的问题，请重试。',
  },
  'error.10605.title': { en: 'The model is busy', zh: '模型繁忙' },
  'error.10605.message': {
    en: 'Try again in a moment, or choose another model.',
    zh: '请稍后重试，或选择其他模型。',
  },
  'error.80411.title': { en: 'This conversation has become too long', zh: '对话过长' },
  'error.80411.message': {
    en: 'The model cannot read all of it any more. Continue in a new task.',
    zh: '模型已无法读取全部内容，请在新任务中继续。',
  },
  'error.99401.title': { en: 'Please update the application', zh: '请更新应用' },
  'error.99401.message': {
    en: 'This version no longer works with the service.',
    zh: '当前版本已不再受服务支持。',
  },
  'error.99402.title': { en: 'A connector needs your attention', zh: '连接器需要处理' },
  'error.99402.message': {
    en: 'Connect it again, then send your message once more.',
    zh: '请重新连接，然后再次发送消息。',
  },
  'error.credit-enterprise.title': {
    en: 'Your organisation has no credits left',
    zh: '组织额度已用完',
  },
  'error.credit-enterprise.message': {
    en: 'Ask your administrator for more.',
    zh: '请联系管理员增加额度。',
  },
  'error.monthly-limit.title': { en: 'This month’s limit is reached', zh: '已达本月限额' },
  'error.monthly-limit.message': {
    en: 'You can go on when the next month begins.',
    zh: '下个月开始后即可继续使用。',
  },
  'error.overflow.title': { en: 'This model cannot read so much', zh: '该模型无法读取这么多内容' },
  'error.overflow.message': {
    en: 'Choose a model that can read more.',
    zh: '请选择可读取更多内容的模型。',
  },
  'error.initialization-proxy.title': { en: 'Your proxy does not answer', zh: '代理无响应' },
  'error.initialization-proxy.message': {
    en: 'Check its address in the network settings, then try again.',
    zh: '请在网络设置中检查代理地址，然后重试。',
  },
  'error.initialization-dns.title': { en: 'The service cannot be found', zh: '找不到服务' },
  'error.initialization-dns.message': {
    en: 'This computer may be offline. Check the network, then try again.',
    zh: '电脑可能未联网，请检查网络后重试。',
  },
  'error.initialization-timeout.title': { en: 'The service does not answer', zh: '服务无响应' },
  'error.initialization-timeout.message': {
    en: 'The network may be slow or closed. Check it, then try again.',
    zh: '网络可能较慢或受限，请检查后重试。',
  },

  'executionError.networkReason.dns': {
    en: 'The address of the service was not found.',
    zh: '未找到服务地址。',
  },
  'executionError.networkReason.connect': {
    en: 'The service refused the connection.',
    zh: '服务拒绝了连接。',
  },
  'executionError.networkReason.tls': {
    en: 'No secure connection to the service was possible.',
    zh: '无法与服务建立安全连接。',
  },
  'executionError.networkReason.network': { en: 'The network failed.', zh: '网络出现故障。' },
  'executionError.networkReason.connection': {
    en: 'The service could not be reached.',
    zh: '无法连接到服务。',
  },

  'errorAction.relogin': { en: 'Sign in', zh: '登录' },
  'errorAction.open-billing': { en: 'Get credits', zh: '获取额度' },
  'errorAction.open-usage': { en: 'Show usage', zh: '查看用量' },
  'errorAction.open-network-diagnostics': { en: 'Check the network', zh: '检查网络' },
  'errorAction.check-app-update': { en: 'Look for updates', zh: '检查更新' },
  'errorAction.open-connectors': { en: 'Open connectors', zh: '打开连接器' },
  'errorAction.retry': { en: 'Try again', zh: '重试' },
  'errorAction.new-chat': { en: 'New task', zh: '新任务' },
  'errorAction.switch-model': { en: 'Choose a model', zh: '选择模型' },
} satisfies Texts;
