import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'slidesTemplates.title': { en: 'Slides templates', zh: '幻灯片模板' },
  'slidesTemplates.tab': { en: 'Slides template', zh: '幻灯片模板' },
  'slidesTemplates.text': {
    en: 'The agent makes presentations in the design of the template that you add to your message.',
    zh: '将模板添加到消息中，助手就会按照该模板的设计制作演示文稿。',
  },
  'slidesTemplates.own': { en: 'Your templates', zh: '您的模板' },
  'slidesTemplates.builtin': { en: 'Ready to use', zh: '现成模板' },
  'slidesTemplates.empty': {
    en: 'Add your company’s PowerPoint template, and the agent uses its design.',
    zh: '添加贵公司的 PowerPoint 模板，助手就会使用其设计。',
  },
  'slidesTemplates.addButton': { en: 'Add a template', zh: '添加模板' },
  'slidesTemplates.open': { en: 'Look at “{name}”', zh: '查看“{name}”' },
  'slidesTemplates.actions': { en: 'Actions for “{name}”', zh: '“{name}”的操作' },
  'slidesTemplates.use': { en: 'Use in a new task', zh: '在新任务中使用' },
  'slidesTemplates.rename': { en: 'Rename', zh: '重命名' },
  'slidesTemplates.rename.title': { en: 'Rename the template', zh: '重命名模板' },
  'slidesTemplates.name': { en: 'Name', zh: '名称' },
  'slidesTemplates.exportButton': { en: 'Export', zh: '导出' },
  'slidesTemplates.exported': { en: 'The template has been exported', zh: '模板已导出' },
  'slidesTemplates.delete': { en: 'Delete', zh: '删除' },
  'slidesTemplates.delete.title': { en: 'Delete the template “{name}”?', zh: '删除模板“{name}”？' },
  'slidesTemplates.delete.text': {
    en: 'Presentations that were made with it are kept.',
    zh: '已用它制作的演示文稿会保留。',
  },
  'slidesTemplates.page': { en: 'Slide {number}', zh: '第 {number} 页' },
  'slidesTemplates.manage': { en: 'Manage templates', zh: '管理模板' },
  'slidesTemplates.quarterlyReview': { en: 'Quarterly review', zh: '季度回顾' },
  'slidesTemplates.projectProposal': { en: 'Project proposal', zh: '项目方案' },
  'slidesTemplates.training': { en: 'Training', zh: '培训' },
  'slidesTemplates.exists': {
    en: 'There is a template with this name already. Choose another one.',
    zh: '已有同名模板，请换一个名称。',
  },
  'slidesTemplates.invalidName': {
    en: 'The name must not be empty, begin with a dot, or contain \\ / : * ? " < > |.',
    zh: '名称不能为空，不能以点开头，也不能包含 \\ / : * ? " < > |。',
  },
  'slidesTemplates.invalidFile': {
    en: 'This file is not a PowerPoint presentation or template without macros. Save it as .pptx and add that.',
    zh: '该文件不是不含宏的 PowerPoint 演示文稿或模板。请另存为 .pptx 后再添加。',
  },
  'slidesTemplates.drafts': { en: 'Prepared by the agent', zh: '助手准备的模板' },
  'slidesTemplates.saveDraft': { en: 'Save the template', zh: '保存模板' },
  'slidesTemplates.discardDraft': { en: 'Discard', zh: '放弃' },
  'slidesTemplates.saved': { en: 'The template “{name}” has been saved', zh: '模板“{name}”已保存' },
  'slidesTemplates.gone': { en: 'This template no longer exists.', zh: '该模板已不存在。' },
} satisfies Texts;

/** Only the main process uses these. */
export const mainTexts = {
  'slidesTemplates.capability': {
    en: 'Slides templates, and drafts of new ones that the user then saves',
    zh: '幻灯片模板，以及由用户保存的新模板草稿',
  },
  'slidesTemplates.add': { en: 'Choose a PowerPoint template', zh: '选择 PowerPoint 模板' },
  'slidesTemplates.export.title': { en: 'Export the template', zh: '导出模板' },
  'slidesTemplates.file': { en: 'Slides template', zh: '幻灯片模板' },
} satisfies Texts;
