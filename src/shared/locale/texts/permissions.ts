import type { Texts } from '../texts.ts';

/** Texts of approval requests. */
export const permissionsTexts = {
  'permissions.subAgent': { en: 'Sub-agent: {task}', zh: '子助手：{task}' },
  'permissions.steeredBy.assistant': {
    en: 'Your personal assistant also writes here',
    zh: '您的个人助理也在此发消息',
  },
  'permissions.steeredBy.guest': {
    en: 'Others also write here, from a chat app',
    zh: '其他人也通过聊天应用在此发消息',
  },
  'permissions.steeredBy.package': {
    en: 'Somebody else has begun this task',
    zh: '此任务由他人开始',
  },
  'permissions.packageAsks': { en: '“{name}” asks for your approval', zh: '“{name}”请求您批准' },
  'permissions.pluginHook': {
    en: 'Runs by itself, also later in this task: a hook of the plugin “{plugin}”',
    zh: '会自行运行，在此任务中之后也会：插件“{plugin}”的钩子',
  },
  'permissions.sensitiveWord': {
    en: 'Messages that contain “{word}” are not allowed. Reword it and send it again.',
    zh: '消息中不允许包含“{word}”。请修改后重新发送。',
  },

  'permissions.websites': { en: 'Websites named in it', zh: '其中提到的网站' },
  'permissions.file': { en: 'File', zh: '文件' },
  'permissions.command': { en: 'Run a command on your computer', zh: '在您的电脑上运行命令' },
  'permissions.command.summary': {
    en: 'The command runs in {folder} and can change your files.',
    zh: '命令将在此位置运行，可能会更改您的文件：{folder}。',
  },
  'permissions.command.reads': {
    en: 'The command changes no files.',
    zh: '此命令不会更改任何文件。',
  },
  'permissions.command.confined': {
    en: 'The command is closed off from the rest of your computer. It can change your files only in the task folder and where you have allowed it.',
    zh: '此命令与您电脑的其余部分隔离，只能更改任务文件夹和您已允许的位置中的文件。',
  },
  'permissions.command.sites': {
    en: 'It can exchange data with {sites}.',
    zh: '它可以与 {sites} 交换数据。',
  },
  'permissions.command.account': {
    en: 'It can also read and change things in your {service} account.',
    zh: '它还可以读取和更改您“{service}”账号中的内容。',
  },
  'permissions.createFile': { en: 'Create “{name}”', zh: '创建“{name}”' },
  'permissions.createFile.summary': {
    en: 'A new file will be created in {folder}.',
    zh: '将在此位置创建新文件：{folder}。',
  },
  'permissions.createFolder': { en: 'Create the folder “{name}”', zh: '创建文件夹“{name}”' },
  'permissions.createFolder.summary': {
    en: 'A new folder will be created in {folder}.',
    zh: '将在此位置创建新文件夹：{folder}。',
  },
  'permissions.replaceFile': { en: 'Replace “{name}”', zh: '替换“{name}”' },
  'permissions.replaceFile.summary': {
    en: 'This file already exists in {folder}. Its current content will be overwritten.',
    zh: '该文件已存在，当前内容将被覆盖。位置：{folder}。',
  },
  'permissions.replaceFile.notCompared': {
    en: 'This file already exists in {folder}. Its current content will be overwritten, and is too large or not text, so only the new content is shown.',
    zh: '该文件已存在，当前内容将被覆盖。文件过大或不是文本，因此仅显示新内容。位置：{folder}。',
  },
  'permissions.appendToFile': { en: 'Add text to “{name}”', zh: '向“{name}”追加文本' },
  'permissions.appendToFile.summary': {
    en: 'Text will be added to the end of this file in {folder}.',
    zh: '将在该文件末尾追加文本。位置：{folder}。',
  },
  'permissions.editFile': { en: 'Edit “{name}”', zh: '编辑“{name}”' },
  'permissions.editFile.summary': {
    en: 'One passage will change in this file in {folder}.',
    zh: '将更改该文件中的一处内容。位置：{folder}。',
  },
  'permissions.editFile.everywhere': {
    en: 'Every occurrence of this passage will change in this file in {folder}.',
    zh: '将更改该文件中所有匹配的内容。位置：{folder}。',
  },
  'permissions.createDocument': { en: 'Create “{name}”', zh: '创建“{name}”' },
  'permissions.createDocument.inFolder': {
    en: 'Create “{name}” in {folder}',
    zh: '在“{folder}”中创建“{name}”',
  },
  'permissions.createDocument.summary': {
    en: 'A new document will be created in {folder}.',
    zh: '将在此位置创建新文档：{folder}。',
  },
  'permissions.changeDocument': { en: 'Change “{name}”', zh: '修改“{name}”' },
  'permissions.changeDocument.inFolder': {
    en: 'Change “{name}” in {folder}',
    zh: '修改“{folder}”中的“{name}”',
  },
  'permissions.changeDocument.summary': {
    en: 'Only what you see here will change in this document in {folder}.',
    zh: '仅更改此处显示的内容。位置：{folder}。',
  },
  'permissions.replaceDocument': { en: 'Replace “{name}”', zh: '替换“{name}”' },
  'permissions.replaceDocument.inFolder': {
    en: 'Replace “{name}” in {folder}',
    zh: '替换“{folder}”中的“{name}”',
  },
  'permissions.replaceDocument.summary': {
    en: 'This document already exists in {folder}. Its current content will be overwritten.',
    zh: '该文档已存在，当前内容将被覆盖。位置：{folder}。',
  },
  'permissions.documents': {
    en: { one: 'Write {count} document', other: 'Write {count} documents' },
    zh: '写入 {count} 个文档',
  },
  'permissions.documents.summary': {
    en: 'Only what you see here will be written into these documents.',
    zh: '仅将此处显示的内容写入这些文档。',
  },

  // What a document will contain, and what changes in it.
  'permissions.preview.header': { en: '*Header: {text}*', zh: '*页眉：{text}*' },
  'permissions.preview.footer': { en: '*Footer: {text}*', zh: '*页脚：{text}*' },
  'permissions.preview.chart': { en: 'Chart: {title}', zh: '图表：{title}' },
  'permissions.preview.picture': { en: 'Picture: {file}', zh: '图片：{file}' },
  'permissions.preview.csv': { en: 'The table from {file}', zh: '来自 {file} 的表格' },
  'permissions.preview.formula': {
    en: '“{column}” is calculated in every row: {formula}',
    zh: '每行的“{column}”按公式计算：{formula}',
  },
  'permissions.preview.format': {
    en: '“{place}” is shown as {format}',
    zh: '“{place}”显示为 {format}',
  },
  'permissions.preview.moreRows': {
    en: { one: '{count} more row', other: '{count} more rows' },
    zh: '还有 {count} 行',
  },
  'permissions.edit.replace': { en: 'Replace text', zh: '替换文字' },
  'permissions.edit.insert': { en: 'Add text', zh: '添加内容' },
  'permissions.edit.insertLike': { en: 'Add text', zh: '添加内容' },
  'permissions.edit.delete': { en: 'Delete', zh: '删除' },
  'permissions.edit.setCell': { en: 'Change a table cell', zh: '修改表格单元格' },
  'permissions.edit.addRow': { en: 'Add a table row', zh: '添加表格行' },
  'permissions.edit.deleteRow': { en: 'Delete a table row', zh: '删除表格行' },
  'permissions.edit.set': { en: 'Enter values', zh: '填写数值' },
  'permissions.edit.fill': { en: 'Fill in', zh: '填写' },
  'permissions.edit.format': { en: 'Change the format', zh: '更改格式' },
  'permissions.edit.width': { en: 'Change the column width', zh: '更改列宽' },
  'permissions.edit.insertRows': { en: 'Insert rows', zh: '插入行' },
  'permissions.edit.deleteRows': { en: 'Delete rows', zh: '删除行' },
  'permissions.edit.insertColumns': { en: 'Insert columns', zh: '插入列' },
  'permissions.edit.deleteColumns': { en: 'Delete columns', zh: '删除列' },
  'permissions.edit.addSheet': { en: 'Add a sheet', zh: '添加工作表' },
  'permissions.edit.chart': {
    en: 'Add a chart, or replace the one there',
    zh: '添加图表，或替换该处的图表',
  },
  'permissions.edit.picture': { en: 'Add a picture', zh: '添加图片' },
  'permissions.edit.setText': { en: 'Change text', zh: '修改文字' },
  'permissions.edit.setNotes': { en: 'Change the speaker’s notes', zh: '修改演讲者备注' },
  'permissions.edit.add': { en: 'Add to the slide', zh: '添加到幻灯片' },
  'permissions.edit.deleteShape': { en: 'Delete from the slide', zh: '从幻灯片中删除' },
  'permissions.edit.addSlide': { en: 'Add a slide', zh: '添加幻灯片' },
  'permissions.edit.duplicateSlide': { en: 'Copy a slide', zh: '复制幻灯片' },
  'permissions.edit.moveSlide': { en: 'Move a slide', zh: '移动幻灯片' },
  'permissions.edit.deleteSlide': { en: 'Delete a slide', zh: '删除幻灯片' },
  'permissions.edit.text': { en: 'Write on the page', zh: '在页面上写入' },
  'permissions.edit.watermark': { en: 'Add a watermark', zh: '添加水印' },
  'permissions.edit.rotate': { en: 'Turn pages', zh: '旋转页面' },
  'permissions.place.slide': { en: 'slide {value}', zh: '第 {value} 张幻灯片' },
  'permissions.place.shape': { en: 'element {value}', zh: '第 {value} 个元素' },
  'permissions.place.row': { en: 'row {value}', zh: '第 {value} 行' },
  'permissions.place.column': { en: 'column {value}', zh: '第 {value} 列' },
  'permissions.place.columns': { en: 'columns {value}', zh: '{value} 列' },
  'permissions.place.pages': { en: 'pages {value}', zh: '第 {value} 页' },
  'permissions.place.at': { en: 'cell {value}', zh: '单元格 {value}' },
  'permissions.place.range': { en: 'cells {value}', zh: '单元格 {value}' },
  'permissions.place.block': { en: 'paragraph {value}', zh: '第 {value} 段' },
  'permissions.place.to': { en: 'up to {value}', zh: '至 {value}' },
  'permissions.place.count': { en: '{value} in all', zh: '共 {value} 个' },
  'permissions.place.afterBlock': { en: 'after paragraph {value}', zh: '第 {value} 段之后' },
  'permissions.place.afterRow': { en: 'after row {value}', zh: '第 {value} 行之后' },
  'permissions.place.afterSlide': { en: 'after slide {value}', zh: '第 {value} 张幻灯片之后' },

  'permissions.fileRead': { en: 'Read a file outside this task', zh: '读取任务范围外的文件' },
  'permissions.folderSearch': {
    en: 'Search a folder outside this task',
    zh: '搜索任务范围外的文件夹',
  },
  'permissions.deletion': { en: 'Move files to the trash', zh: '将文件移到回收站' },
  'permissions.severalDeletion': {
    en: 'Move {count} files and folders to the trash',
    zh: '将 {count} 个文件和文件夹移到回收站',
  },
  'permissions.deletion.summary': {
    en: 'You can restore them from your computer’s trash.',
    zh: '您可以从电脑的系统回收站恢复这些文件。',
  },
  'permissions.secretRelease': {
    en: 'This sends your protected key to {destination}.',
    zh: '此操作会将您受保护的密钥发送给{destination}。',
  },
  'permissions.secretRelease.command': { en: 'this command', zh: '此命令' },
  'permissions.webPage': { en: 'Open a web page on {site}', zh: '打开 {site} 的网页' },
  'permissions.webForm': { en: 'Send data to a form on {site}', zh: '向 {site} 的表单发送数据' },
  'permissions.messageTask': { en: 'Write to the task “{name}”', zh: '向任务“{name}”发消息' },
  'permissions.messageTask.summary': {
    en: 'The agent there will do what this message says.',
    zh: '该任务中的助手会按此消息行事。',
  },
  'permissions.stopTask': { en: 'Stop the task “{name}”', zh: '停止任务“{name}”' },
  'permissions.answerTask': { en: 'Answer the task “{name}” for you', zh: '替您答复任务“{name}”' },
  'permissions.untitledTask': { en: 'Untitled task', zh: '未命名任务' },
  'permissions.tool': { en: 'Use the tool “{tool}”', zh: '使用工具“{tool}”' },
  'permissions.connectorTool': {
    en: 'Use “{tool}” in {connector}',
    zh: '使用 {connector} 的“{tool}”',
  },

  'permissions.repeatedCall': {
    en: 'The agent has made the same request {count} times in a row. It may be stuck.',
    zh: '助手已连续 {count} 次请求相同的操作，可能陷入了循环。',
  },
  'permissions.bulkDeletion': {
    en: 'Move {count} or more files to the trash',
    zh: '将至少 {count} 个文件移到回收站',
  },

  'permissions.opens.readonly': { en: 'Also lets it read', zh: '同时允许读取' },
  'permissions.opens.readwrite': { en: 'Also lets it change', zh: '同时允许修改' },
  'permissions.review.doubt': {
    en: 'Auto-review leaves this to you. {rationale}',
    zh: '自动审查将此操作交由您决定。{rationale}',
  },
  'permissions.review.unreviewed': {
    en: 'Auto-review could not check this step, so please check it yourself.',
    zh: '自动审查未能检查此步骤，请您自行确认。',
  },
  'permissions.review.stopped': {
    en: 'Auto-review stopped the agent because its steps were refused or could not be checked. Tell the agent how to go on, or choose “Ask first”.',
    zh: '由于助手的操作被拒绝或无法检查，自动审查已停止助手。请告诉助手如何继续，或改用“先询问”。',
  },

  'permissions.promptRefused': {
    en: 'Your organisation does not allow this message. {reason}',
    zh: '您的组织不允许发送此消息。{reason}',
  },
  'permissions.promptRefusedByUserHook': {
    en: 'One of your own hooks has stopped this message. {reason}',
    zh: '您自己的钩子已拦截此消息。{reason}',
  },

  'permissions.taskFolder': { en: 'the task folder', zh: '任务文件夹' },
  'permissions.homeFolder': { en: 'your home folder', zh: '您的主文件夹' },
  'permissions.subfolder': { en: 'the task folder, under “{name}”', zh: '任务文件夹中的“{name}”' },
  'permissions.bytes': {
    en: { one: '{count} byte that is no text', other: '{count} bytes that are no text' },
    zh: '{count} 字节的非文本数据',
  },
  'permissions.piped': { en: '{bytes}, from: {command}', zh: '{bytes}，来自：{command}' },
  'permissions.noText': { en: 'a program that is no text', zh: '非文本程序' },
  'permissions.scriptsCut': {
    en: 'The scripts are too long to be shown in full.',
    zh: '脚本过长，无法完整显示。',
  },
  'permissions.scriptsUnknown': {
    en: 'Some of what it runs is known only when it starts.',
    zh: '部分运行内容只有在启动时才能确定。',
  },
  'permissions.untilQuit': { en: 'until you quit the app', zh: '退出应用前' },
  'permissions.untilAnswered': {
    en: 'until the agent has finished this answer',
    zh: '助手完成本次回复前',
  },
  'permissions.commandCoverage': {
    en: 'Allows this exact command in this folder {until}',
    zh: '{until}，允许在此文件夹中运行完全相同的命令',
  },
  'permissions.similarCommandCoverage': {
    en: 'Allows this command in this folder, also with other file names, numbers and texts, {until}',
    zh: '{until}，允许在此文件夹中运行此命令，也可使用其他文件名、数字和文字',
  },
  'permissions.fileChangeCoverage': {
    en: 'Allows creating, editing and replacing files in {folder} {until}',
    zh: '{until}，允许在此位置创建、编辑和替换文件：{folder}',
  },
  'permissions.documentCoverage': {
    en: 'Allows creating and changing Office and PDF documents in {folder} {until}',
    zh: '{until}，允许在此位置创建和修改 Office 与 PDF 文档：{folder}',
  },
  'permissions.fileReadCoverage': {
    en: 'Allows reading files in {folder} {until}',
    zh: '{until}，允许读取此位置的文件：{folder}',
  },
  'permissions.folderSearchCoverage': {
    en: 'Allows searching this folder {until}',
    zh: '{until}，允许搜索此文件夹',
  },
  'permissions.webPageCoverage': {
    en: 'Allows opening pages on {site} {until}',
    zh: '{until}，允许打开 {site} 的网页',
  },
  'permissions.toolCoverage': {
    en: 'Allows every use of this tool {until}',
    zh: '{until}，允许使用此工具',
  },
} satisfies Texts;
