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
    en: 'Something in it cannot be processed. Continue in a new chat.',
    zh: '对话中有无法处理的内容，请在新对话中继续。',
  },
  'error.402.title': { en: 'Your credits are used up', zh: '额度已用完' },
  'error.402.message': {
    en: 'The chat goes on as soon as there are credits again.',
    zh: '额度恢复后即可继续对话。',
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
    en: 'The content is outside what it may talk about. Continue in a new chat.',
    zh: '内容超出模型可讨论的范围，请在新对话中继续。',
  },
  'error.415.title': { en: 'The model cannot read this file', zh: '模型无法读取该文件' },
  'error.415.message': {
    en: 'Start a new chat and attach the file in another format.',
    zh: '请新建对话，并以其他格式添加该文件。',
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
    en: 'Start a new chat and attach a smaller image.',
    zh: '请新建对话，并添加较小的图片。',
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
  'error.80411.title': { en: 'This chat has become too long', zh: '对话过长' },
  'error.80411.message': {
    en: 'The model cannot read all of it any more. Continue in a new chat.',
    zh: '模型已无法读取全部内容，请在新对话中继续。',
  },

  'errorAction.relogin': { en: 'Sign in', zh: '登录' },
  'errorAction.open-network-diagnostics': { en: 'Check the network', zh: '检查网络' },
  'errorAction.retry': { en: 'Try again', zh: '重试' },
  'errorAction.new-chat': { en: 'New chat', zh: '新建对话' },
  'errorAction.switch-model': { en: 'Choose a model', zh: '选择模型' },
} satisfies Texts;
