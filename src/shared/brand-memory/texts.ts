import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'brandMemory.title': { en: 'Brand memory', zh: '品牌记忆' },
  'brandMemory.text': {
    en: 'What the agent knows about your brand. It learns from your reference kits, and you can change everything.',
    zh: '助手对您品牌的了解。它会从您的素材包中学习，您可以修改全部内容。',
  },
  'brandMemory.edit': { en: 'Edit', zh: '编辑' },
  'brandMemory.save': { en: 'Save', zh: '保存' },
  'brandMemory.write': { en: 'Write it yourself', zh: '自己填写' },
  'brandMemory.refresh': { en: 'Update from reference kits', zh: '根据素材包更新' },
  'brandMemory.restore': { en: 'Bring back my text', zh: '恢复我写的内容' },
  'brandMemory.updating': { en: 'Updating…', zh: '正在更新…' },
  'brandMemory.updated': { en: 'Last change: {time}', zh: '上次修改：{time}' },
  'brandMemory.empty': { en: 'Nothing is known yet', zh: '暂无内容' },
  'brandMemory.empty.text': {
    en: 'Update it from your reference kits, or write down your products, customers and style.',
    zh: '根据素材包更新，或写下您的产品、客户和风格。',
  },
  'brandMemory.field': { en: 'Text of the brand memory', zh: '品牌记忆内容' },
  'brandMemory.tooLong': {
    en: 'The text is too long. Shorten it to {limit} characters.',
    zh: '内容过长，请缩短至 {limit} 个字符以内。',
  },
  'brandMemory.conflict': {
    en: 'The text has changed in the meantime. Copy your changes, cancel, and edit it again.',
    zh: '内容已发生变化。请先复制您的修改，取消后重新编辑。',
  },
  'brandMemory.tabs': { en: 'Brand', zh: '品牌' },
  'brandMemory.memory': { en: 'What the agent knows', zh: '助手了解的内容' },
  'brandMemory.details': { en: 'Brand details', zh: '品牌资料' },
  'brandMemory.saved': { en: 'Saved', zh: '已保存' },
  'brandMemory.logo': { en: 'Logo', zh: '品牌标志' },
  'brandMemory.logo.add': { en: 'Add a logo', zh: '添加标志' },
  'brandMemory.logo.replace': { en: 'Replace the logo', zh: '更换标志' },
  'brandMemory.logo.remove': { en: 'Remove', zh: '移除' },
  'brandMemory.logo.invalid': {
    en: 'Choose a PNG, JPEG or WebP picture of at most 2 MB.',
    zh: '请选择不超过 2 MB 的 PNG、JPEG 或 WebP 图片。',
  },
  'brandMemory.details.commas': {
    en: 'Separate several entries with commas.',
    zh: '多个条目请用逗号分隔。',
  },
  'brandMemory.details.suggestions': { en: 'Suggestions for “{field}”', zh: '“{field}”的建议' },
  'brandMemory.details.brandNameCn': { en: 'Brand name in Chinese', zh: '品牌中文名' },
  'brandMemory.details.brandNameEn': { en: 'Brand name in English', zh: '品牌英文名' },
  'brandMemory.details.brandConcept': { en: 'What the brand stands for', zh: '品牌理念' },
  'brandMemory.details.brandShops': { en: 'Your shops', zh: '品牌店铺' },
  'brandMemory.details.mainCategories': { en: 'Product categories', zh: '主营类目' },
  'brandMemory.details.salesRegions': { en: 'Where you sell', zh: '销售地区' },
  'brandMemory.details.publishPlatforms': { en: 'Where you publish', zh: '发布平台' },
  'brandMemory.details.imageTypes': { en: 'Kinds of pictures that you use', zh: '常用图片类型' },
  'brandMemory.details.videoTypes': { en: 'Kinds of videos that you use', zh: '常用视频类型' },
  'brandMemory.details.shops': { en: 'Shops of competitors', zh: '竞品店铺' },
  'brandMemory.details.accounts': { en: 'Accounts of competitors', zh: '竞品账号' },
  'brandMemory.failed.noModel': {
    en: 'The brand memory needs a language model. Connect one in the settings, and try again.',
    zh: '品牌记忆需要语言模型。请在设置中连接模型后重试。',
  },
  'brandMemory.failed.conflict': {
    en: 'The text was changed during the update, so your text was kept. Try again.',
    zh: '更新期间内容被修改，已保留您的内容，请重试。',
  },
  'brandMemory.failed.storage': {
    en: 'The brand memory could not be read or saved. Check the free disk space, and try again.',
    zh: '无法读取或保存品牌记忆。请检查磁盘空间后重试。',
  },
  'brandMemory.failed.timeout': {
    en: 'The model took too long. Try again later.',
    zh: '模型响应超时，请稍后重试。',
  },
  'brandMemory.failed.failed': {
    en: 'The model gave no usable answer. Try again later.',
    zh: '模型未给出可用的结果，请稍后重试。',
  },
} satisfies Texts;
