import type { Texts } from '../texts.ts';

/** Texts that all markets share. */
export const marketTexts = {
  'market.install': { en: 'Install', zh: '安装' },
  'market.installNamed': { en: 'Install {name}', zh: '安装 {name}' },
  'market.update': { en: 'Update', zh: '更新' },
  'market.updateNamed': { en: 'Update {name}', zh: '更新 {name}' },
  'market.installed': { en: 'Installed', zh: '已安装' },
  'market.all': { en: 'All', zh: '全部' },
  'market.categories': { en: 'Categories', zh: '分类' },
  'market.noMatch': { en: 'Nothing found', zh: '没有找到相关内容' },
  'market.noMatch.text': {
    en: 'Try another word, or look in all categories.',
    zh: '换个关键词，或查看全部分类。',
  },
  'market.noMatch.others': { en: 'But there is something here:', zh: '但在这里有相关内容：' },
  'market.frame.signInFailed.title': { en: 'Sign-in to the market failed', zh: '市场登录失败' },
  'market.frame.signInFailed.text': {
    en: 'Your organisation’s market did not accept your account. Try again, or ask your administrator.',
    zh: '您所在组织的市场未接受当前账号。请重试，或联系管理员。',
  },
  'skills.loading': { en: 'Loading the market', zh: '正在加载市场' },
  'enterpriseMarketLoadError.title': { en: 'The market did not load', zh: '市场加载失败' },
  'enterpriseMarketLoadError.description': {
    en: 'Check your internet connection and try again.',
    zh: '请检查网络连接后重试。',
  },
  'enterpriseMarketLoadError.retry': { en: 'Try again', zh: '重试' },

  'market.confirmProgram.title': {
    en: 'Add the program “{name}” to this computer?',
    zh: '在本机添加程序“{name}”？',
  },
  'market.confirmProgram.text': {
    en: 'The market’s page wants to run this with your rights: {command}',
    zh: '市场页面希望以您的权限运行：{command}',
  },
  'market.confirmProgram.action': { en: 'Add it', zh: '添加' },

  'market.skillError.cliNotReady': {
    en: 'The tool that installs skills is still being set up. Try again in a few minutes.',
    zh: '技能安装工具正在准备中，请几分钟后重试。',
  },
  'market.skillError.genericFailure': {
    en: 'That did not work. Try again.',
    zh: '操作失败，请重试。',
  },
  'market.skillError.installFailed': {
    en: '“{name}” could not be installed. Try again.',
    zh: '无法安装“{name}”，请重试。',
  },
  'market.skillError.uninstallFailed': {
    en: '“{name}” could not be removed. Try again.',
    zh: '无法移除“{name}”，请重试。',
  },
  'market.skillError.skillAlreadyExists': {
    en: 'You already have a skill “{name}”. Remove it first.',
    zh: '已有技能“{name}”，请先将其移除。',
  },
  'market.skillError.skillInUse': {
    en: 'The skill is being used. Try again when the task has finished.',
    zh: '该技能正在使用中，请在任务结束后重试。',
  },
  'market.skillError.skillName.characters': {
    en: 'The skill’s name contains characters that are not allowed.',
    zh: '技能名称包含不允许的字符。',
  },
  'market.skillError.skillName.length': {
    en: 'The skill’s name is too long.',
    zh: '技能名称过长。',
  },
  'market.skillError.skillName.fallback': {
    en: 'The skill’s name can’t be used.',
    zh: '技能名称不可用。',
  },
  'market.skillError.packageInvalid': {
    en: 'This package is not a skill.',
    zh: '该文件包不是技能。',
  },
  'market.skillError.packageTooLarge': {
    en: 'The package is too large.',
    zh: '文件包过大。',
  },
  'market.skillError.shareUnavailable': {
    en: 'The shared skill could not be downloaded. Ask for a new link.',
    zh: '无法下载分享的技能，请索取新的链接。',
  },
} satisfies Texts;
