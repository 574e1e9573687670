import type { Texts } from '../texts.ts';

/** Texts of the main process about engines and skills. */
export const agentTexts = {
  'executionError.networkReason.dns': {
    en: 'The service’s address could not be resolved.',
    zh: '无法解析服务地址。',
  },
  'executionError.networkReason.connect': {
    en: 'The service refused the connection.',
    zh: '服务拒绝了连接。',
  },
  'executionError.networkReason.tls': {
    en: 'Couldn’t establish a secure connection to the service.',
    zh: '无法与服务建立安全连接。',
  },
  'executionError.networkReason.network': { en: 'A network error occurred.', zh: '网络出现故障。' },
  'executionError.networkReason.connection': {
    en: 'The service could not be reached.',
    zh: '无法连接到服务。',
  },

  'customModels.addressInvalid': {
    en: 'Enter a web address without a user name or password, such as https://api.example.com/v1.',
    zh: '请输入不含用户名和密码的网址，例如 https://api.example.com/v1。',
  },
  'customModels.addressForbidden': {
    en: 'Your organisation does not allow this server.',
    zh: '您的组织不允许使用此服务器。',
  },

  'skills.examples.fallback.title': { en: 'Try this skill', zh: '试用此技能' },
  'skills.examples.fallback.description': {
    en: 'Ask what it can do for you.',
    zh: '问问它能为您做什么。',
  },
  'skills.examples.fallback.prompt': {
    en: 'Tell me in a few sentences what this skill can do, and suggest a first task for it.',
    zh: '请用几句话介绍这个技能能做什么，并建议一个可以先试的任务。',
  },
} satisfies Texts;
