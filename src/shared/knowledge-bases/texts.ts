import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'knowledgeBase.title': { en: 'Knowledge bases', zh: '知识库' },
  'chat.step.searchKnowledgeBase': { en: 'Searched the knowledge bases', zh: '已检索知识库' },
  'chat.step.searchKnowledgeBase.now': {
    en: 'Searching the knowledge bases',
    zh: '正在检索知识库',
  },
  'chat.step.searchKnowledgeBase.request': {
    en: 'Search the knowledge bases',
    zh: '检索知识库',
  },

  'knowledgeBase.text': {
    en: 'Put documents into a knowledge base, and the agent answers from them and names its sources.',
    zh: '把文档放入知识库，助手就能根据它们回答，并注明出处。',
  },
  'knowledgeBase.empty': { en: 'No knowledge bases yet', zh: '还没有知识库' },
  'knowledgeBase.create': { en: 'New knowledge base', zh: '新建知识库' },
  'knowledgeBase.create.action': { en: 'Create', zh: '创建' },
  'knowledgeBase.name': { en: 'Name', zh: '名称' },
  'knowledgeBase.name.missing': { en: 'Enter a name.', zh: '请输入名称。' },
  'knowledgeBase.rename': { en: 'Rename', zh: '重命名' },
  'knowledgeBase.delete': { en: 'Delete', zh: '删除' },
  'knowledgeBase.delete.item': { en: 'Delete “{name}”', zh: '删除“{name}”' },
  'knowledgeBase.delete.title': { en: 'Delete “{name}”?', zh: '删除“{name}”？' },
  'knowledgeBase.delete.text': {
    en: 'Its files and notes are deleted too. This cannot be undone.',
    zh: '其中的文件和笔记也会被删除，且无法恢复。',
  },
  'knowledgeBase.actions': { en: 'Actions for “{name}”', zh: '“{name}”的操作' },
  'knowledgeBase.owned': { en: 'My knowledge bases', zh: '我的知识库' },
  'knowledgeBase.shared': { en: 'Shared with me', zh: '与我共享' },
  'knowledgeBase.featured': { en: 'Featured', zh: '精选' },
  'knowledgeBase.sourceCount': {
    en: { one: '{count} document', other: '{count} documents' },
    zh: '{count} 个文档',
  },
  'knowledgeBase.back': { en: 'All knowledge bases', zh: '全部知识库' },

  'knowledgeBase.ask': { en: 'Ask', zh: '提问' },
  'knowledgeBase.ask.label': { en: 'Ask a question about these documents', zh: '就这些文档提问' },
  'knowledgeBase.autoSearch': { en: 'Search automatically', zh: '自动检索' },
  'knowledgeBase.autoSearch.text': {
    en: 'The agent also searches here when you do not mention this knowledge base.',
    zh: '即使您没有提到此知识库，助手也会在其中查找。',
  },

  'knowledgeBase.documents': { en: 'Documents', zh: '文档' },
  'knowledgeBase.documents.empty': { en: 'No documents yet', zh: '还没有文档' },
  'knowledgeBase.documents.emptyText': {
    en: 'Drop PDF, Word, Excel, PowerPoint, Markdown or text files here.',
    zh: '将 PDF、Word、Excel、PowerPoint、Markdown 或文本文件拖到这里。',
  },
  'knowledgeBase.search': { en: 'Filter by name', zh: '按名称筛选' },
  'knowledgeBase.search.clear': { en: 'Clear the filter', zh: '清除筛选' },
  'knowledgeBase.search.none': { en: 'Nothing has this name.', zh: '没有匹配的名称。' },
  'knowledgeBase.refresh': { en: 'Refresh', zh: '刷新' },
  'knowledgeBase.add': { en: 'Add', zh: '添加' },
  'knowledgeBase.addFiles': { en: 'Files', zh: '文件' },
  'knowledgeBase.addFolder': { en: 'Folder', zh: '文件夹' },
  'knowledgeBase.addLink': { en: 'Web page', zh: '网页' },
  'knowledgeBase.addLink.title': { en: 'Add a web page', zh: '添加网页' },
  'knowledgeBase.addLink.text': {
    en: 'The page is read once, now. Add it again if it changes.',
    zh: '只在现在读取一次。如果网页有更新，请重新添加。',
  },
  'knowledgeBase.addLink.label': { en: 'Address', zh: '网址' },
  'knowledgeBase.addLink.invalid': {
    en: 'Enter the address of a web page, such as example.com/help.',
    zh: '请输入网页的网址，例如 example.com/help。',
  },
  'knowledgeBase.addNote': { en: 'Note', zh: '笔记' },
  'knowledgeBase.addNote.title': { en: 'Write a note', zh: '写笔记' },
  'knowledgeBase.editNote.title': { en: 'Edit note', zh: '编辑笔记' },
  'knowledgeBase.editNote.item': { en: 'Edit “{name}”', zh: '编辑“{name}”' },
  'knowledgeBase.addNote.label': { en: 'Text', zh: '内容' },
  'knowledgeBase.addNote.missing': { en: 'Enter a name and a text.', zh: '请输入名称和内容。' },
  'knowledgeBase.save': { en: 'Save', zh: '保存' },
  'knowledgeBase.notes': { en: 'Notes', zh: '笔记' },
  'knowledgeBase.select': { en: 'Select “{name}”', zh: '选择“{name}”' },
  'knowledgeBase.selected': { en: '{count} selected', zh: '已选择 {count} 项' },
  'knowledgeBase.expand': { en: 'Show or hide the content of “{name}”', zh: '展开或收起“{name}”' },

  'knowledgeBase.status.processing': { en: 'Reading', zh: '正在读取' },
  'knowledgeBase.retry': { en: 'Read “{name}” again', zh: '重新读取“{name}”' },
  'knowledgeBase.status.encrypted': {
    en: 'Protected by a password. Add a copy without one.',
    zh: '文件有密码保护。请添加没有密码的副本。',
  },
  'knowledgeBase.status.damaged': {
    en: 'Could not be read. The file may be damaged.',
    zh: '无法读取，文件可能已损坏。',
  },
  'knowledgeBase.status.too-large': {
    en: 'Too large to read. Split it and add the parts.',
    zh: '文件过大，无法读取。请拆分后再添加。',
  },
  'knowledgeBase.status.no-text': {
    en: 'Contains no text. If it is a scan, add a version with recognised text.',
    zh: '没有文字。如果是扫描件，请添加经过文字识别的版本。',
  },
  'knowledgeBase.status.unreachable': {
    en: 'The page did not answer. Check the address and add it again.',
    zh: '网页没有响应。请检查网址后重新添加。',
  },
  'knowledgeBase.status.unsupported': {
    en: 'This kind of content cannot be read.',
    zh: '无法读取此类内容。',
  },
  'knowledgeBase.status.failed': { en: 'Could not be read.', zh: '无法读取。' },

  'knowledgeBase.deleteConfirm.title': {
    en: 'Delete from the knowledge base?',
    zh: '从知识库中删除？',
  },
  'knowledgeBase.sourceBatchDeleteConfirmDescription': {
    en: {
      one: '{count} document will be deleted. This cannot be undone.',
      other: '{count} documents will be deleted. This cannot be undone.',
    },
    zh: '将删除 {count} 个文档，且无法恢复。',
  },
  'knowledgeBase.cardBatchDeleteConfirmDescription': {
    en: {
      one: '{count} note will be deleted. This cannot be undone.',
      other: '{count} notes will be deleted. This cannot be undone.',
    },
    zh: '将删除 {count} 条笔记，且无法恢复。',
  },
  'knowledgeBase.cardDeleteConfirmDescription': {
    en: 'The note “{name}” will be deleted. This cannot be undone.',
    zh: '将删除笔记“{name}”，且无法恢复。',
  },
  'knowledgeBase.sourceDeleteConfirmFolderDescription': {
    en: 'The folder “{name}” and everything in it will be deleted. This cannot be undone.',
    zh: '将删除文件夹“{name}”及其全部内容，且无法恢复。',
  },
  'knowledgeBase.sourceDeleteConfirmFileDescription': {
    en: '“{name}” will be deleted. This cannot be undone.',
    zh: '将删除“{name}”，且无法恢复。',
  },
  'knowledgeBase.emptyContents': { en: 'Untitled', zh: '无标题' },

  'knowledgeBase.preview': { en: 'View', zh: '视图' },
  'knowledgeBase.previewMarkdown': { en: 'Text', zh: '文本' },
  'knowledgeBase.previewOriginal': { en: 'Original', zh: '原文件' },
  'knowledgeBase.previewCut': {
    en: 'Only the beginning is shown. Open the original to read everything.',
    zh: '仅显示开头部分。如需阅读全文，请打开原文件。',
  },
  'knowledgeBase.page': { en: 'Page {page}', zh: '第 {page} 页' },

  'knowledgeBase.dropUploadTitle': { en: 'Drop to add', zh: '松开即可添加' },
  'knowledgeBase.dropUploadSubtitle': { en: 'To “{title}”', zh: '添加到“{title}”' },
  'knowledgeBase.dropUploadHint': {
    en: 'PDF, Word, Excel, PowerPoint, Markdown, text and zip files',
    zh: '支持 PDF、Word、Excel、PowerPoint、Markdown、文本和 zip 文件',
  },
  'knowledgeBase.uploadProgress.uploading': { en: 'Adding files', zh: '正在添加文件' },
  'knowledgeBase.uploadProgress.success': { en: 'Files added', zh: '文件已添加' },
  'knowledgeBase.uploadProgress.partial': {
    en: 'Some files were not added',
    zh: '部分文件未能添加',
  },
  'knowledgeBase.uploadProgress.value': { en: '{done} of {total}', zh: '{done}/{total}' },
  'knowledgeBase.uploadProgress.dismiss': { en: 'Close', zh: '关闭' },
  'knowledgeBase.uploadProgress.cancel': { en: 'Cancel', zh: '取消' },
  'knowledgeBase.uploadFailure.unsupported': {
    en: 'This type of file is not supported',
    zh: '不支持此类文件',
  },
  'knowledgeBase.uploadFailure.too-large': { en: 'Too large', zh: '文件过大' },
  'knowledgeBase.uploadFailure.unavailable': {
    en: 'Cannot be uploaded at the moment',
    zh: '暂时无法上传',
  },
  'knowledgeBase.uploadFailure.no-files': {
    en: 'The selection contains no files',
    zh: '所选内容中没有文件',
  },
  'knowledgeBase.uploadFailure.archive': {
    en: 'The archive could not be opened',
    zh: '无法打开压缩包',
  },
  'knowledgeBase.uploadFailure.transfer': {
    en: 'The upload failed. Try again',
    zh: '上传失败，请重试',
  },

  'knowledgeBase.members': { en: 'Members', zh: '成员' },
  'knowledgeBase.membersDialog.text': {
    en: 'Members can search this knowledge base with their own agent.',
    zh: '成员可以用自己的助手检索此知识库。',
  },
  'knowledgeBase.membersDialog.add': { en: 'Add', zh: '添加' },
  'knowledgeBase.membersDialog.email': { en: 'Name or email address', zh: '姓名或邮箱' },
  'knowledgeBase.membersDialog.access': { en: 'Access', zh: '权限' },
  'knowledgeBase.membersDialog.remove': { en: 'Remove {name}', zh: '移除 {name}' },
  'knowledgeBase.membersDialog.role.owner': { en: 'Owner', zh: '所有者' },
  'knowledgeBase.membersDialog.role.editor': { en: 'Can edit', zh: '可编辑' },
  'knowledgeBase.membersDialog.role.viewer': { en: 'Can read', zh: '可阅读' },
  'knowledgeBase.membersDialog.errorUserNotFound': {
    en: 'There is no account for {email}. Check the spelling.',
    zh: '没有找到账号 {email}，请检查拼写。',
  },
  'knowledgeBase.membersDialog.errorUserNotInOrganization': {
    en: 'This person does not belong to your organisation.',
    zh: '此人不属于您的组织。',
  },
  'knowledgeBase.membersDialog.errorInsufficientNotebookPermission': {
    en: 'Only the owner can change the members.',
    zh: '只有所有者可以更改成员。',
  },
  'knowledgeBase.membersDialog.errorDuplicateMember': {
    en: 'This person is a member already.',
    zh: '此人已经是成员。',
  },

  'rovodize.aiSlides.workspace.templateEmpty': { en: 'No template applied', zh: '未应用模板' },
  'rovodize.aiSlides.workspace.templateEmptyDescription': {
    en: 'Select or extract a slides template to view its reference pages here.',
    zh: '选择或提取幻灯片模板后，可在此查看参考页面。',
  },
} satisfies Texts;
