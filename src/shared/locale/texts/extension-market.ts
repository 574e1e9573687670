import type { Texts } from '../texts.ts';

/** Texts that the skill and plugin screens share. Some `extensions.submission.*` are built at run time. */
export const extensionMarketTexts = {
  'extensions.title': { en: 'Add-ons', zh: '扩展' },
  'extensions.organisationInstalled': {
    en: 'Your organisation has installed: {names}',
    zh: '组织已安装：{names}',
  },

  'extensions.kind': { en: 'Kind of add-on', zh: '扩展类型' },
  'extensions.showMore': { en: 'Show more', zh: '显示更多' },
  'extensions.markets': { en: 'Markets', zh: '市场' },
  'extensions.otherMarkets': { en: 'More', zh: '更多' },
  'extensions.allMarkets': { en: 'All markets', zh: '全部市场' },

  'extensions.share.title': { en: 'Share “{name}”', zh: '分享“{name}”' },
  'extensions.share.text': {
    en: 'Whoever has this link can install a copy.',
    zh: '获得此链接的人都可以安装一份副本。',
  },
  'extensions.share.address': { en: 'Link', zh: '链接' },
  'extensions.share.expires': { en: 'Works until {time}', zh: '有效期至 {time}' },
  'extensions.share.noExpiry': { en: 'Does not expire', zh: '长期有效' },
  'extensions.share.copy': { en: 'Copy link', zh: '复制链接' },
  'extensions.share.copying': { en: 'Copying…', zh: '正在复制…' },
  'extensions.share.copied': { en: 'Copied', zh: '已复制' },
  'extensions.share.copyFailed': {
    en: 'The link could not be copied. Select it and copy it yourself.',
    zh: '无法复制链接，请手动选择并复制。',
  },
  'extensions.share.message': { en: '{name}: {url}', zh: '{name}：{url}' },

  'extensions.submit.team.title': { en: 'Submit “{name}”', zh: '提交“{name}”' },
  'extensions.submit.team.text': {
    en: 'Your organisation reviews it and then offers it to everybody.',
    zh: '组织审核后，会向所有成员提供。',
  },
  'extensions.submit.market.text': {
    en: 'The market reviews it and then offers it to everybody. Check that it holds nothing confidential.',
    zh: '市场审核后，会向所有人提供。请确认其中不含保密内容。',
  },
  'extensions.submit.name': { en: 'Name', zh: '名称' },
  'extensions.submit.nameZh': { en: 'Chinese name (optional)', zh: '中文名称（可选）' },
  'extensions.submit.description': { en: 'Description (optional)', zh: '描述（可选）' },
  'extensions.submit.category': { en: 'Category', zh: '分类' },
  'extensions.submit.noCategory': { en: 'None', zh: '无' },
  'extensions.submit.missing': { en: 'Enter a name', zh: '请填写名称' },
  'extensions.submit.action': { en: 'Submit', zh: '提交' },

  'skills.publicSubmission.successDialog.title': { en: 'Submitted', zh: '已提交' },
  'skills.publicSubmission.successDialog.description': {
    en: 'The market will review it. You can see the result in “Installed”.',
    zh: '市场将进行审核，可在“已安装”中查看结果。',
  },
  'skills.publicSubmission.successDialog.acknowledge': { en: 'Done', zh: '完成' },
  'skills.publicSubmission.successDialog.viewProgress': { en: 'View progress', zh: '查看进度' },
  'skills.enterpriseSubmission.successDialog.title': { en: 'Submitted', zh: '已提交' },
  'skills.enterpriseSubmission.successDialog.description': {
    en: 'Your organisation will review it.',
    zh: '组织将进行审核。',
  },
  'skills.enterpriseSubmission.successDialog.acknowledge': { en: 'Done', zh: '完成' },
  'skills.publicSubmission.managementDialog.title': { en: 'My submissions', zh: '我的提交' },
  'skills.publicSubmission.managementDialog.summaryMixed': {
    en: '{published} in the market, {reviewing} in review',
    zh: '{published} 个已上架，{reviewing} 个审核中',
  },
  'skills.publicSubmission.managementDialog.summaryPublished': {
    en: '{published} in the market',
    zh: '{published} 个已上架',
  },
  'skills.publicSubmission.managementDialog.summaryReviewing': {
    en: '{reviewing} in review',
    zh: '{reviewing} 个审核中',
  },
  'skills.publicSubmission.managementDialog.manage': { en: 'Manage', zh: '管理' },
  'extensions.submission.published': { en: 'In the market', zh: '已上架' },
  'extensions.submission.reviewing': { en: 'In review', zh: '审核中' },
  'extensions.submission.rejected': { en: 'Not accepted', zh: '未通过' },
  'extensions.submission.rejectedBecause': { en: 'Not accepted: {reason}', zh: '未通过：{reason}' },
  'extensions.submission.withdrawn': { en: 'No longer offered', zh: '已下架' },
  'extensions.submission.resubmit': { en: 'Submit again', zh: '重新提交' },

  'extensions.refused.alreadyInstalled': {
    en: 'It is already installed. Open it in “Installed” to update it.',
    zh: '已经安装。可在“已安装”中打开并更新。',
  },
  'extensions.refused.required': {
    en: 'Your organisation requires it, so it cannot be removed or replaced. You can switch it off.',
    zh: '这是组织要求安装的内容，无法移除或替换，但可以停用。',
  },
  'extensions.refused.managed': {
    en: 'Your organisation manages it, so it cannot be changed or removed here.',
    zh: '由组织管理，无法在此更改或移除。',
  },
  'extensions.refused.marketChanged': {
    en: 'The market offers something else under this name now. Reload the page and try again.',
    zh: '市场中该名称对应的内容已变更。请重新加载后重试。',
  },
  'extensions.refused.connectorOff': {
    en: 'Switch the connector on first.',
    zh: '请先启用连接器。',
  },
  'extensions.refused.invalid': {
    en: 'This is not a valid package. Ask whoever made it.',
    zh: '这不是有效的安装包，请联系制作者。',
  },
  'extensions.refused.noPlugin': {
    en: 'There is no plugin in it. If it is a skill, add it under Skills.',
    zh: '其中没有插件。如果是技能，请在“技能”中添加。',
  },
  'extensions.refused.noSkill': {
    en: 'There is no skill in it. A skill is a folder with a SKILL.md file, or a zip file of such a folder.',
    zh: '其中没有技能。技能是包含 SKILL.md 文件的文件夹，或该文件夹的 ZIP 文件。',
  },
  'extensions.refused.nameTaken': {
    en: 'Something else of this name is already installed. Remove it first.',
    zh: '已安装其他同名内容，请先将其移除。',
  },
  'extensions.refused.inUse': {
    en: 'It is being used right now. Wait for the running task to finish and try again.',
    zh: '正在使用中。请等待运行中的任务结束后重试。',
  },
  'extensions.refused.notOffered': {
    en: 'The market does not offer it any more.',
    zh: '市场已不再提供此内容。',
  },
  'extensions.refused.unavailable': {
    en: 'The server cannot be reached. Check your internet connection and try again.',
    zh: '无法连接服务器，请检查网络连接后重试。',
  },
  'extensions.refused.forbidden': {
    en: 'Your account may not do this. Ask your administrator.',
    zh: '当前账号无权执行此操作，请联系管理员。',
  },
  'extensions.refused.link': {
    en: 'This link does not work any more. Ask for a new one.',
    zh: '此链接已失效，请索取新链接。',
  },
  'extensions.refused.integrity': {
    en: 'The package is damaged or was changed on the way. Nothing was installed.',
    zh: '安装包已损坏或在传输中被更改，未进行安装。',
  },
  'extensions.refused.address': {
    en: 'This address cannot be used. Enter one that is reachable from the internet.',
    zh: '无法使用此地址，请输入可从互联网访问的地址。',
  },
  'extensions.refused.otherKind': {
    en: 'This link belongs to something else. Skills and plugins each have their own page.',
    zh: '此链接对应其他类型的内容。技能和插件各有自己的页面。',
  },
  'extensions.refused.chooseAgain': {
    en: 'Too much time has passed. Choose the package again.',
    zh: '等待时间过长，请重新选择安装包。',
  },
  'extensions.refused.submission': {
    en: 'The market did not accept the submission. Check its name and description.',
    zh: '市场未接受此提交，请检查名称和描述。',
  },
  'extensions.refused.tooLarge': {
    en: 'The package is too large.',
    zh: '安装包过大。',
  },
} satisfies Texts;
