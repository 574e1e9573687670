import type { Texts } from '../texts.ts';

/** `skills.source.*` and `skills.upload.reason.*` are built at run time. */
export const skillsTexts = {
  'skills.title': { en: 'Skills', zh: '技能' },
  'skills.commands': { en: 'Commands', zh: '命令' },

  'skills.text': {
    en: 'Skills teach the agent how to do specific kinds of work. It picks them automatically, or you can type @ to choose one.',
    zh: '技能告诉助手如何完成某类工作。助手会自动选用合适的技能，也可以输入 @ 来指定。',
  },
  'skills.files': { en: 'Skill Files', zh: '技能文件' },
  'skills.search': { en: 'Search skills', zh: '搜索技能' },
  'skills.noMatch': { en: 'No matching skills', zh: '没有匹配的技能' },
  'skills.tabs': { en: 'Where the skills come from', zh: '技能来源' },
  'skills.tabs.skillSquare': { en: 'Market', zh: '技能市场' },
  'skills.tabs.enterprise': { en: 'Organisation', zh: '组织' },
  'skills.tabs.userInstalled': { en: 'Installed', zh: '已安装' },

  'skills.own': { en: 'My skills', zh: '我的技能' },
  'skills.own.none': { en: 'No skills yet', zh: '还没有技能' },
  'skills.own.none.text': {
    en: 'Install one from the market, or ask the agent to save a way of working that went well.',
    zh: '从市场安装一个，或让助手将顺利完成的做法保存为技能。',
  },
  'skills.ofOrganisation': { en: 'From my organisation', zh: '来自组织' },
  'skills.ofPlugins': { en: 'From plugins', zh: '来自插件' },
  'skills.builtin': { en: 'Built-in skills', zh: '内置技能' },
  'skills.builtinUnsupported': {
    en: 'This built-in skill is not available in your edition of the app.',
    zh: '当前版本的应用不提供此内置技能。',
  },
  'skills.updateAvailable': { en: 'Update available', zh: '有更新' },
  'skills.market.empty': { en: 'No skills here yet', zh: '这里还没有技能' },
  'skills.market.offline': {
    en: 'The market cannot be reached. This is the last list that was loaded.',
    zh: '无法连接市场，以下是上次加载的列表。',
  },

  'skills.add': { en: 'Add a skill', zh: '添加技能' },
  'skills.add.agent': { en: 'Create with the agent', zh: '让助手创建' },
  'skills.add.agent.text': {
    en: 'Describe how you work. The agent writes the skill.',
    zh: '描述做法，由助手编写技能。',
  },
  'skills.add.link': { en: 'From a link…', zh: '通过链接…' },
  'skills.add.file': { en: 'From a file…', zh: '从文件…' },
  'skills.add.file.text': { en: 'A zip file or a SKILL.md', zh: 'ZIP 文件或 SKILL.md' },
  'skills.add.folder': { en: 'From a folder…', zh: '从文件夹…' },
  'skills.createWithDovri.prompt': {
    en: 'Create a skill in {directory} for this:',
    zh: '请在 {directory} 中为以下工作创建一个技能：',
  },
  'skills.createWithDovri.prepareError': {
    en: 'The folder for new skills could not be prepared. Please try again.',
    zh: '无法准备新技能的文件夹，请重试。',
  },

  'skills.detail.back': { en: 'Back', zh: '返回' },
  'skills.detail.use': { en: 'Use', zh: '使用' },
  'skills.useUnavailable': {
    en: 'This skill cannot be mentioned, because its name has characters that a message cannot hold.',
    zh: '该技能的名称含有消息不支持的字符，无法引用。',
  },
  'skills.detail.openPlugin': { en: 'Open the plugin', zh: '打开插件' },
  'skills.detail.more': { en: 'More options for {name}', zh: '{name} 的更多操作' },
  'skills.detail.share': { en: 'Share…', zh: '分享…' },
  'skills.detail.submitTeam': { en: 'Submit to the organisation…', zh: '提交到组织…' },
  'skills.detail.submitMarket': { en: 'Submit to the market…', zh: '提交到市场…' },
  'skills.detail.remove': { en: 'Remove…', zh: '移除…' },
  'skills.detail.version': { en: 'version {version}', zh: '版本 {version}' },
  'skills.detail.author': { en: 'by {author}', zh: '作者：{author}' },
  'skills.detail.about': { en: 'What it does', zh: '功能' },
  'skills.detail.examples': { en: 'Try it', zh: '试一试' },
  'skills.detail.reach': { en: 'What it may do', zh: '权限' },
  'skills.detail.reach.text': {
    en: 'A skill is a set of instructions, sometimes with scripts. It has no access of its own: the agent follows it with the permissions of your task, and asks before anything that needs your approval.',
    zh: '技能是一组说明，有时附带脚本。技能本身没有任何权限：助手在当前任务的权限内按其执行，需要批准的操作会先询问。',
  },
  'skills.detail.instructions': { en: 'Instructions for the agent', zh: '给助手的说明' },
  'skills.detail.providedByPlugin': {
    en: 'provided by plugin · {plugin}',
    zh: '由插件提供 · {plugin}',
  },
  'skills.detail.providedByOrigin': { en: 'provided by {origin}', zh: '由 {origin} 提供' },
  'skills.detail.providedByMarket': {
    en: 'provided by {PRODUCT_NAME} Market',
    zh: '由 {PRODUCT_NAME} 市场提供',
  },
  'skills.detail.providedByEnterprise': {
    en: 'provided by Enterprise Market',
    zh: '由企业市场提供',
  },
  'skills.detail.providedByBuiltin': {
    en: 'provided by {PRODUCT_NAME}',
    zh: '由 {PRODUCT_NAME} 提供',
  },
  'skills.detail.providedByUser': { en: 'user installed', zh: '用户安装' },

  'skills.delete.title': { en: 'Remove “{name}”?', zh: '移除“{name}”？' },
  'skills.delete.text': {
    en: 'Its files are deleted from this computer. This cannot be undone.',
    zh: '其文件将从此电脑中删除，且无法撤销。',
  },
  'skills.delete': { en: 'Remove', zh: '移除' },

  'skills.installed': { en: '“{name}” is installed', zh: '“{name}”已安装' },
  'skills.updated': { en: '“{name}” is up to date', zh: '“{name}”已更新' },
  'skills.replaceEdited.title': {
    en: 'Replace your version of “{name}”?',
    zh: '替换您修改过的“{name}”？',
  },
  'skills.replaceEdited.text': {
    en: 'This skill has been changed since it was installed. The new version does not have these changes. Your version goes to the trash.',
    zh: '该技能安装后被修改过，新版本不包含这些修改。您的版本会移到回收站。',
  },
  'skills.replaceEdited': { en: 'Replace', zh: '替换' },
  'skills.installFailed': {
    en: 'The skill could not be installed. Please try again.',
    zh: '技能安装失败，请重试。',
  },
  'skills.installFailedDirInUse': {
    en: 'The skill is being used right now. Wait for the running task to finish and try again.',
    zh: '技能正在使用中。请等待运行中的任务结束后重试。',
  },
  'skills.enterpriseMarket.installErrors.downloadUnavailable': {
    en: 'The package is no longer available. Ask whoever published it.',
    zh: '安装包已不可用，请联系发布者。',
  },
  'skills.enterpriseMarket.installErrors.downloadExpired': {
    en: 'The download link has expired. Reload the page and try again.',
    zh: '下载链接已过期，请重新加载页面后重试。',
  },
  'skills.enterpriseMarket.installErrors.downloadServerError': {
    en: 'The market’s server has a problem. Please try again later.',
    zh: '市场服务器出现问题，请稍后重试。',
  },
  'skills.enterpriseMarket.installErrors.downloadNetwork': {
    en: 'The download failed. Check your internet connection and try again.',
    zh: '下载失败，请检查网络连接后重试。',
  },
  'skills.enterpriseMarket.installErrors.installFailed': {
    en: 'The package was downloaded, but could not be installed. It may be damaged.',
    zh: '安装包已下载，但无法安装，可能已损坏。',
  },
  'skills.enterpriseMarket.installErrors.unknown': {
    en: 'The installation failed. Please try again.',
    zh: '安装失败，请重试。',
  },

  'skills.link.title': { en: 'Install from a link', zh: '通过链接安装' },
  'skills.link.text': {
    en: 'Paste the link that somebody has shared with you, or the address of a zip file.',
    zh: '粘贴他人分享的链接，或 ZIP 文件的地址。',
  },
  'skills.link.address': { en: 'Link', zh: '链接' },
  'skills.link.invalid': {
    en: 'This is not a link. Copy the whole link and paste it here.',
    zh: '这不是链接。请复制完整链接并粘贴到此处。',
  },
  'skills.link.continue': { en: 'Continue', zh: '继续' },
  'skills.shared.title': { en: 'Install “{name}”?', zh: '安装“{name}”？' },
  'skills.shared.trust': {
    en: 'The agent will follow its instructions. Install only what comes from people you trust.',
    zh: '助手会遵循其中的说明。请只安装可信来源的内容。',
  },
  'skills.shared.nameTaken': {
    en: 'A skill of this name is already installed. Remove it before you install this one.',
    zh: '已安装同名技能，请先将其移除，再安装此技能。',
  },

  'skills.upload.success': { en: '“{name}” is installed', zh: '“{name}”已安装' },
  'skills.upload.config.title': { en: 'Describe the skill', zh: '描述技能' },
  'skills.upload.reason.missing-name': {
    en: 'The skill has no name yet.',
    zh: '该技能还没有名称。',
  },
  'skills.upload.reason.missing-description': {
    en: 'The skill has no description yet. The agent decides by it when to use the skill.',
    zh: '该技能还没有描述。助手会根据描述判断何时使用。',
  },
  'skills.upload.name': { en: 'Name', zh: '名称' },
  'skills.upload.description': { en: 'What it does and when to use it', zh: '功能和使用场景' },
  'skills.upload.missing': { en: 'Enter a text', zh: '请填写内容' },
  'skills.upload.overwrite.title': { en: 'Replace “{name}”?', zh: '替换“{name}”？' },
  'skills.upload.overwrite.text': {
    en: 'A skill of this name is already installed. Its files will be replaced.',
    zh: '已安装同名技能，其文件将被替换。',
  },
  'skills.upload.overwrite': { en: 'Replace', zh: '替换' },

  'skills.skillExampleSelection.title': { en: 'Start with “{skillName}”', zh: '使用“{skillName}”' },
  'skills.skillExampleSelection.description': {
    en: 'Choose an example. You can change it before you send it.',
    zh: '选择一个示例，发送前可以修改。',
  },
  'skills.skillExampleSelection.noPresetTitle': { en: 'My own request', zh: '自行输入' },
  'skills.skillExampleSelection.noPresetDescription': {
    en: 'Start with an empty message.',
    zh: '从空白消息开始。',
  },
  'skills.skillExampleSelection.cancel': { en: 'Cancel', zh: '取消' },
  'skills.skillExampleSelection.confirm': { en: 'Continue', zh: '继续' },

  'skills.announcement.dismiss': { en: 'Dismiss', zh: '关闭' },
} satisfies Texts;
