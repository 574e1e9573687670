import type { Texts } from '../texts.ts';

export const mediaTexts = {
  'media.title': { en: 'Images, speech and video', zh: '图片、语音和视频' },
  'media.server': { en: 'Media service', zh: '媒体服务' },
  'media.server.none': {
    en: 'Connect a server, and the agent can make images, read texts aloud and make videos.',
    zh: '连接服务器后，助手即可生成图片、朗读文本和制作视频。',
  },
  'media.connect': { en: 'Connect a media service', zh: '连接媒体服务' },
  'media.change': { en: 'Change', zh: '更改' },
  'media.disconnect': { en: 'Disconnect', zh: '断开连接' },
  'media.disconnect.title': { en: 'Disconnect the media service?', zh: '断开媒体服务？' },
  'media.disconnect.text': {
    en: 'The application forgets its address, model names and API key.',
    zh: '应用将删除其地址、模型名称和 API 密钥。',
  },
  'media.save': { en: 'Save', zh: '保存' },
  'media.form.description': {
    en: 'Use a server with an OpenAI-compatible API, and name a model for each kind that it offers.',
    zh: '请使用兼容 OpenAI API 的服务器，并为其支持的每种类型填写模型。',
  },
  'media.form.url': { en: 'Address', zh: '地址' },
  'media.form.apiKey': { en: 'API key', zh: 'API 密钥' },
  'media.form.apiKey.kept': {
    en: 'Leave this empty to keep the saved key.',
    zh: '留空则保留已保存的密钥。',
  },
  'media.form.imageModel': { en: 'Image model', zh: '图片模型' },
  'media.form.speechModel': { en: 'Speech model', zh: '语音模型' },
  'media.form.videoModel': { en: 'Video model', zh: '视频模型' },
  'media.problem.url': {
    en: 'Enter an address that starts with https:// or http://.',
    zh: '请输入以 https:// 或 http:// 开头的地址。',
  },
  'media.problem.model': { en: 'Name at least one model.', zh: '请至少填写一个模型。' },
  'media.problem.unreachable': {
    en: 'The server cannot be reached. Check its address.',
    zh: '无法连接服务器，请检查地址。',
  },
  'media.problem.refused': {
    en: 'The server did not accept the API key.',
    zh: '服务器未接受该 API 密钥。',
  },
} satisfies Texts;
