import type { Texts } from '../texts.ts';

/** What the user can change after the server of their own model has refused a request. */
export const ownServerTexts = {
  'ownServer.address': {
    en: 'The address of the model {model} must begin with http:// or https://.',
    zh: '模型 {model} 的地址必须以 http:// 或 https:// 开头。',
  },
  'ownServer.key': {
    en: '{host} refused access (“{words}”). Check the model’s API key.',
    zh: '{host} 拒绝访问（“{words}”）。请检查该模型的 API 密钥。',
  },
  'ownServer.request': {
    en: '{host} did not accept a {format} request for {model} at {path} (“{words}”). Check the model’s name, address and format.',
    zh: '{host} 未接受发往 {path} 的 {format} 请求（模型：{model}，“{words}”）。请检查模型的名称、地址和格式。',
  },
  'ownServer.redirect': {
    en: '{host} redirects to another address (“{words}”). Enter the server’s final address.',
    zh: '{host} 重定向到了其他地址（“{words}”）。请填写服务器的最终地址。',
  },
  'ownServer.unreachable': {
    en: 'There is no connection to {host}. Check that the server is running and that its address is right.',
    zh: '无法连接到 {host}。请检查服务器是否正在运行，以及地址是否正确。',
  },
  'ownServer.brokenOff': {
    en: 'The connection to {host} broke off in the middle of the answer. Check that the server is still running.',
    zh: '与 {host} 的连接在回答过程中断开。请检查服务器是否仍在运行。',
  },
  'ownServer.silent': {
    en: '{host} has stopped answering. Check that the server is not overloaded.',
    zh: '{host} 已停止响应。请检查服务器是否负载过高。',
  },
  'ownServer.overflow': {
    en: 'The request does not fit the model’s context window (“{words}”). Shorten the message, switch off connectors, or choose a larger model.',
    zh: '请求超出模型的上下文窗口（“{words}”）。请缩短消息、关闭部分连接器，或选择更大的模型。',
  },
} satisfies Texts;
