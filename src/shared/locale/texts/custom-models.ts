import type { Texts } from '../texts.ts';

/** Texts for adding, editing and removing own-key models. */
export const customModelTexts = {
  'customModels.title': { en: 'Your models', zh: '您的模型' },
  'customModels.add': { en: 'Add a model', zh: '添加模型' },
  'customModels.edit': { en: 'Edit {modelName}', zh: '编辑 {modelName}' },
  'customModels.remove': { en: 'Remove {modelName}', zh: '移除 {modelName}' },
  'customModels.save': { en: 'Save', zh: '保存' },
  'customModels.saved': { en: '{modelName} is ready to use.', zh: '{modelName} 已可使用。' },
  'customModels.turnedOff': {
    en: 'Connecting your own models is switched off for this account. Models that you added earlier are kept, but cannot be used.',
    zh: '此账号已关闭连接自有模型的功能。之前添加的模型会保留，但无法使用。',
  },
  'customModels.practice': {
    en: 'You are using the practice model, which only gives scripted answers. Add a model for real work.',
    zh: '您正在使用练习模型，它只会给出预设回答。请添加模型以处理实际工作。',
  },

  'customModels.form.description': {
    en: 'Your messages, and the files that the agent reads, are sent to this server.',
    zh: '您的消息和助手读取的文件将发送到此服务器。',
  },
  'customModels.form.provider': { en: 'Provider', zh: '提供商' },
  'customModels.form.provider.choose': { en: 'Choose a provider', zh: '选择提供商' },
  'customModels.form.provider.local': {
    en: 'On this computer (port {port})',
    zh: '本机（端口 {port}）',
  },
  'customModels.form.provider.other': { en: 'Another server', zh: '其他服务器' },
  'customModels.form.provider.missing': {
    en: 'Choose where the model runs.',
    zh: '请选择模型的运行位置。',
  },
  'customModels.form.more': { en: 'More', zh: '更多' },
  'customModels.form.address': { en: 'Address', zh: '地址' },
  'customModels.form.address.missing': {
    en: 'Enter the server’s address.',
    zh: '请输入服务器地址。',
  },
  'customModels.form.apiKey': { en: 'API key', zh: 'API 密钥' },
  'customModels.form.apiKey.hint': {
    en: 'Like a password for this service. It is stored encrypted.',
    zh: '相当于此服务的密码，加密保存。',
  },
  'customModels.form.apiKey.kept': {
    en: 'Leave empty to keep the saved key for this server.',
    zh: '留空则继续使用为此服务器保存的密钥。',
  },
  'customModels.form.model': { en: 'Model', zh: '模型' },
  'customModels.form.model.hint': {
    en: 'The model’s name on the server.',
    zh: '模型在服务器上的名称。',
  },
  'customModels.form.model.offered': {
    en: {
      one: 'The server offers {count} model. Choose it or type a name.',
      other: 'The server offers {count} models. Choose one or type a name.',
    },
    zh: '服务器提供 {count} 个模型。请选择或输入名称。',
  },
  'customModels.form.model.unlisted': {
    en: 'The server has no list of its models. Its website names them.',
    zh: '服务器未提供模型列表。请在其网站上查看模型名称。',
  },
  'customModels.form.format': { en: 'Format', zh: '格式' },
  'customModels.form.format.hint': {
    en: 'Most use Chat Completions.',
    zh: '大多使用 Chat Completions。',
  },
  'customModels.form.contextWindow.hint': {
    en: 'How much it reads at once.',
    zh: '模型一次能读取的内容量。',
  },
  'customModels.form.contextWindow': { en: 'Context window (tokens)', zh: '上下文窗口（token）' },
  'customModels.form.contextWindow.invalid': {
    en: 'Enter a number of at least {min}.',
    zh: '请输入不小于 {min} 的数字。',
  },
  'customModels.form.vision': { en: 'Vision', zh: '视觉' },
  'customModels.form.vision.hint': { en: 'It can read images.', zh: '模型能读取图片。' },
  'customModels.form.reasoning.hint': {
    en: 'It thinks before it answers.',
    zh: '模型先思考再回答。',
  },
  'customModels.form.background': { en: 'Also for tasks in the background', zh: '也用于后台任务' },
  'customModels.form.background.hint': {
    en: 'They go on while the application is closed. For this, the API key is also kept in a file that only you can read.',
    zh: '应用关闭时任务也会继续。为此，API 密钥还会保存在仅您可读的文件中。',
  },
  'customModels.form.reasoning': { en: 'Reasoning', zh: '推理' },

  'customModels.errorApiKeyRequired': {
    en: 'This server needs an API key.',
    zh: '此服务器需要 API 密钥。',
  },
  'customModels.errorModelRequired': { en: 'Enter the model’s name.', zh: '请输入模型名称。' },
  'customModels.errorValidationUnavailable': {
    en: 'The server can’t answer right now. Try again later.',
    zh: '服务器暂时无法响应，请稍后重试。',
  },
  'customModels.errorEndpointUnreachable': {
    en: 'No model server answers at this address. Check the address and your connection.',
    zh: '此地址没有模型服务器响应。请检查地址和网络连接。',
  },
  'customModels.errorNoConnection': {
    en: 'There is no connection to {name}. Check your internet connection.',
    zh: '无法连接到 {name}。请检查网络连接。',
  },
  'customModels.errorApiKeyInvalid': { en: 'The API key was not accepted.', zh: 'API 密钥无效。' },
  'customModels.errorModelInvalid': {
    en: 'The server does not offer this model.',
    zh: '服务器不提供此模型。',
  },
  'customModels.errorFormatUnsuitable': {
    en: 'The server does not answer in this format, but in another one.',
    zh: '服务器不支持此格式，但支持另一种格式。',
  },
  'customModels.useFormat': { en: 'Use {format}', zh: '使用 {format}' },
  'customModels.errorValidationFailed': { en: 'The test request failed.', zh: '测试请求失败。' },
  'customModels.errorStorage': {
    en: 'The model works, but it could not be saved. Please try again.',
    zh: '模型可用，但保存失败，请重试。',
  },
  'customModels.error': {
    en: 'The model could not be checked. Please try again.',
    zh: '无法检查此模型，请重试。',
  },

  'customModels.delete.title': { en: 'Remove this model?', zh: '移除此模型？' },
  'customModels.delete.description': {
    en: '{modelName} and its API key will be removed from this computer. Tasks that use it will need another model.',
    zh: '{modelName} 及其 API 密钥将从本机移除。使用它的任务需要改用其他模型。',
  },
  'customModels.delete.cancel': { en: 'Cancel', zh: '取消' },
  'customModels.delete.confirm': { en: 'Remove', zh: '移除' },
} satisfies Texts;
