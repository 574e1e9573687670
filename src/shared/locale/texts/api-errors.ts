import type { Texts } from '../texts.ts';

/** Texts for a failed turn, by error key, and the labels of its recovery buttons. */
export const apiErrorTexts = {
  'error.unknown.title': { en: 'Something went wrong', zh: '出现了问题' },
  'error.unknown.message': {
    en: 'The response could not be completed. Please try again.',
    zh: '回答未能完成，请重试。',
  },
  'error.105.title': { en: 'Please sign in again', zh: '请重新登录' },
  'error.105.message': {
    en: 'Your session has expired. Your conversation has been saved.',
    zh: '登录已过期，对话内容会保留。',
  },
  'error.400.title': { en: 'The model rejected this conversation', zh: '模型拒绝了此对话' },
  'error.400.message': {
    en: 'It contains something that the model can’t process. Start a new task to continue.',
    zh: '对话中有无法处理的内容，请在新任务中继续。',
  },
  'error.402.title': { en: 'You’re out of credits', zh: '额度已用完' },
  'error.402.message': {
    en: 'You can continue this task when you have credits again.',
    zh: '额度恢复后即可继续任务。',
  },
  'error.403.title': { en: 'Access denied', zh: '没有访问权限' },
  'error.403.message': {
    en: 'Ask your administrator for access.',
    zh: '请联系组织管理员开通权限。',
  },
  'error.404.title': { en: 'This model is not available', zh: '该模型不可用' },
  'error.404.message': {
    en: 'Choose another model and send your message again.',
    zh: '请选择其他模型后重新发送。',
  },
  'error.406.title': { en: 'The model can’t respond to this', zh: '模型无法回答此内容' },
  'error.406.message': {
    en: 'The content is against its usage policy. Start a new task to continue.',
    zh: '内容不符合模型的使用政策，请在新任务中继续。',
  },
  'error.415.title': { en: 'The model cannot read this file', zh: '模型无法读取该文件' },
  'error.415.message': {
    en: 'Start a new task and attach the file in another format.',
    zh: '请新建任务，并以其他格式添加该文件。',
  },
  'error.424.title': { en: 'The agent couldn’t continue', zh: '助手无法继续' },
  'error.424.message': {
    en: 'A service that it depends on failed. Please try again.',
    zh: '所需的服务出现故障，请重试。',
  },
  'error.428.title': { en: 'Your model server is not connected yet', zh: '模型服务器尚未连接好' },
  'error.428.message': { en: '{reason}', zh: '{reason}' },
  'error.429.title': { en: 'Too many requests', zh: '请求过于频繁' },
  'error.429.message': { en: 'Wait a moment, then try again.', zh: '请稍候再试。' },
  'error.10404.title': { en: 'Task folder not found', zh: '找不到此任务的文件夹' },
  'error.10404.message': {
    en: 'Restore the folder and try again, or start a new task in another folder.',
    zh: '请将文件夹放回原处后重试，或在其他文件夹中新建任务。',
  },
  'error.10408.title': { en: 'The request timed out', zh: '模型响应超时' },
  'error.10408.message': {
    en: 'The model did not respond in time. Please try again.',
    zh: '未能及时收到回答，请重试。',
  },
  'error.10409.title': { en: 'Can’t connect to the model', zh: '无法连接到模型' },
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
  'error.10500.title': { en: 'Service error', zh: '服务出现问题' },
  'error.10500.message': {
    en: 'Something went wrong on the server. Please try again.',
    zh: '服务器出现问题，请重试。',
  },
  'error.10605.title': { en: 'The model is busy', zh: '模型繁忙' },
  'error.10605.message': {
    en: 'Try again in a moment, or choose another model.',
    zh: '请稍后重试，或选择其他模型。',
  },
  'error.80411.title': { en: 'This conversation is too long', zh: '对话过长' },
  'error.80411.message': {
    en: 'It exceeds the model’s context limit. Start a new task to continue.',
    zh: '已超出模型的上下文长度限制，请在新任务中继续。',
  },
  'error.99401.title': { en: 'Please update the application', zh: '请更新应用' },
  'error.99401.message': {
    en: 'This version is no longer supported.',
    zh: '当前版本已不再受服务支持。',
  },
  'error.99402.title': { en: 'A connector needs your attention', zh: '连接器需要处理' },
  'error.99402.message': {
    en: 'Reconnect it, then send your message again.',
    zh: '请重新连接，然后再次发送消息。',
  },
  'error.credit-enterprise.title': {
    en: 'Your organisation is out of credits',
    zh: '组织额度已用完',
  },
  'error.credit-enterprise.message': {
    en: 'Ask your administrator for more.',
    zh: '请联系管理员增加额度。',
  },
  'error.monthly-limit.title': { en: 'Monthly limit reached', zh: '已达本月限额' },
  'error.monthly-limit.message': {
    en: 'Your limit resets next month.',
    zh: '限额将于下个月重置。',
  },
  'error.overflow.title': { en: 'Too much content for this model', zh: '内容超出该模型的限制' },
  'error.overflow.message': {
    en: 'Choose a model with a larger context window.',
    zh: '请选择上下文窗口更大的模型。',
  },
  'error.initialization-proxy.title': { en: 'Your proxy is not responding', zh: '代理无响应' },
  'error.initialization-proxy.message': {
    en: 'Check its address in the network settings, then try again.',
    zh: '请在网络设置中检查代理地址，然后重试。',
  },
  'error.initialization-dns.title': { en: 'Can’t reach the service', zh: '无法访问服务' },
  'error.initialization-dns.message': {
    en: 'You may be offline. Check your connection and try again.',
    zh: '电脑可能未联网，请检查网络后重试。',
  },
  'error.initialization-timeout.title': { en: 'The service is not responding', zh: '服务无响应' },
  'error.initialization-timeout.message': {
    en: 'Your network may be slow or restricted. Check your connection and try again.',
    zh: '网络可能较慢或受限，请检查后重试。',
  },
  'error.own-model-key.title': {
    en: 'Your model’s server refused the API key',
    zh: '模型服务器拒绝了 API 密钥',
  },
  'error.own-model-key.message': { en: '{reason}', zh: '{reason}' },
  'error.own-model-key-lost.title': {
    en: 'Your model’s API key can’t be read',
    zh: '无法读取模型的 API 密钥',
  },
  'error.own-model-key-lost.message': {
    en: 'Edit the model in the settings and enter its key again.',
    zh: '请在设置中编辑该模型并重新输入密钥。',
  },
  'error.own-model-credit.title': {
    en: 'Your model provider’s account is out of credit',
    zh: '模型服务商账户余额不足',
  },
  'error.own-model-credit.message': { en: '{reason}', zh: '{reason}' },
  'error.own-model-setup.title': {
    en: 'Your model’s address, name or format is wrong',
    zh: '模型的地址、名称或格式有误',
  },
  'error.own-model-setup.message': { en: '{reason}', zh: '{reason}' },
  'error.own-model-overflow.title': {
    en: 'This is too long for your model',
    zh: '内容超出模型的上下文窗口',
  },
  'error.own-model-overflow.message': { en: '{reason}', zh: '{reason}' },
  'error.own-model-unreachable.title': {
    en: 'Your model’s server is not responding',
    zh: '模型服务器无响应',
  },
  'error.own-model-unreachable.message': { en: '{reason}', zh: '{reason}' },
  'error.own-model-failed.title': {
    en: 'Your model’s server reported an error',
    zh: '模型服务器返回了错误',
  },
  'error.own-model-failed.message': { en: '{reason}', zh: '{reason}' },
  'error.engine-stopped.title': {
    en: 'The agent program stopped unexpectedly',
    zh: '智能体程序意外停止',
  },
  'error.engine-stopped.message': {
    en: 'The program that ran this task ended before it finished. Your conversation has been saved. Try again to restart it.',
    zh: '运行此任务的程序在完成前退出，对话内容已保留。重试即可重新启动。',
  },
  'error.runtime-limit.title': { en: 'The model did not come to an end', zh: '模型未能结束回答' },
  'error.runtime-limit.message': {
    en: 'It went on for too long or repeated the same steps, so it was stopped. Ask for less at once, or choose another model.',
    zh: '回答过长，或不断重复相同的步骤，因此已停止。请减少一次要求的内容，或选择其他模型。',
  },
  'error.engine-workspace-unsafe.title': {
    en: 'This agent program cannot be used in this folder',
    zh: '无法在此文件夹中使用该智能体程序',
  },
  'error.engine-workspace-unsafe.message': {
    en: 'The folder has settings that would make the agent run programs without asking. Move them away, or choose another folder or agent program.',
    zh: '该文件夹中的配置会让智能体未经询问就运行程序。请移走这些配置，或改用其他文件夹或智能体程序。',
  },

  'errorAction.relogin': { en: 'Sign in', zh: '登录' },
  'errorAction.open-billing': { en: 'Get credits', zh: '获取额度' },
  'errorAction.open-usage': { en: 'View usage', zh: '查看用量' },
  'errorAction.open-network-diagnostics': { en: 'Network settings', zh: '网络设置' },
  'errorAction.check-app-update': { en: 'Check for updates', zh: '检查更新' },
  'errorAction.open-connectors': { en: 'Open connectors', zh: '打开连接器' },
  'errorAction.open-model-settings': { en: 'Model settings', zh: '模型设置' },
  'errorAction.retry': { en: 'Try again', zh: '重试' },
  'errorAction.new-chat': { en: 'New task', zh: '新任务' },
  'errorAction.switch-model': { en: 'Choose a model', zh: '选择模型' },
} satisfies Texts;
