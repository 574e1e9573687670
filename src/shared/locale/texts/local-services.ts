import type { Texts } from '../texts.ts';

/** Texts of the local back end: its sign-in page and the practice model. */
export const localServicesTexts = {
  'referralPage.link': { en: 'Your invitation link', zh: '您的邀请链接' },
  'marketPages.title': { en: 'Connectors of your organisation', zh: '企业连接器' },
  'marketPages.add': { en: 'Add {name}', zh: '添加 {name}' },
  'skillLibrary.title': { en: 'Skill library', zh: '技能库' },
  'skillLibrary.offered': { en: 'Recommended', zh: '推荐' },
  'skillLibrary.installed': { en: 'Your skills', zh: '您的技能' },
  'skillLibrary.install': { en: 'Install', zh: '安装' },
  'skillLibrary.enable': { en: 'Switch on', zh: '启用' },
  'skillLibrary.disable': { en: 'Switch off', zh: '停用' },
  'skillLibrary.complete': { en: 'You have all of them.', zh: '您已全部安装。' },
  'skillLibrary.outside': {
    en: 'Open this page in the desktop application.',
    zh: '请在桌面应用中打开此页面。',
  },
  'skillLibrary.declined': { en: 'You have declined this change.', zh: '您已拒绝此更改。' },
  'businessPages.document': { en: 'Document', zh: '文档' },
  'businessPages.newDocument': { en: 'Notes of {name}', zh: '{name}的笔记' },
  'businessPages.title': { en: 'Title', zh: '标题' },
  'businessPages.text': { en: 'Text', zh: '正文' },
  'businessPages.supplies': { en: 'Office supplies', zh: '办公用品' },
  'businessPages.item': { en: 'Item', zh: '物品' },
  'businessPages.quantity': { en: 'Quantity', zh: '数量' },
  'businessPages.add': { en: 'Request', zh: '申请' },
  'businessPages.signedIn': { en: 'Signed in as {name}', zh: '已登录：{name}' },
  'businessPages.signedOut': { en: 'You are not signed in', zh: '您尚未登录' },
  'localSignIn.title': { en: 'Sign in to NuvikWork', zh: '登录努维办公' },
  'localSignIn.explanation': {
    en: 'Your account stays on this computer.',
    zh: '您的账号只保存在这台电脑上。',
  },
  'localSignIn.continue': { en: 'Continue as {name}', zh: '以 {name} 继续' },
  'localSignIn.organization': { en: 'My organisation', zh: '我的企业' },
  'localSignIn.others': { en: 'Other accounts to try', zh: '其他可试用的账号' },
  'localSignIn.brokenLink': { en: 'This sign-in link is incomplete', zh: '此登录链接不完整' },
  'localSignIn.startAgain': {
    en: 'Go back to the application and sign in from there again.',
    zh: '请回到应用，重新发起登录。',
  },
  'localSpaces.assistant': { en: 'Assistant', zh: '助理' },
  'localFeedback.title': { en: 'Your feedback', zh: '您的反馈' },
  'localFeedback.localOnly': {
    en: 'Saved on this computer. Nobody else has received it.',
    zh: '已保存在这台电脑上。没有其他人收到它。',
  },
  'localFeedback.forwarded': {
    en: 'Sent to the address that was set for feedback.',
    zh: '已发送到所设置的反馈接收地址。',
  },

  'modelServer.noAddress': {
    en: 'NUVIKWORK_MODEL_URL in {file} is no web address.',
    zh: '{file} 中的 NUVIKWORK_MODEL_URL 不是有效网址。',
  },
  'modelServer.noName': {
    en: 'Name the model as NUVIKWORK_MODEL_NAME in {file}.',
    zh: '请在 {file} 中用 NUVIKWORK_MODEL_NAME 指定模型。',
  },
  'modelServer.badContextWindow': {
    en: 'NUVIKWORK_MODEL_CONTEXT_WINDOW in {file} must be a number of tokens of at least 2048, such as 32768.',
    zh: '{file} 中的 NUVIKWORK_MODEL_CONTEXT_WINDOW 必须是不小于 2048 的 token 数，例如 32768。',
  },
  'modelServer.refused': {
    en: '{host} refuses access (“{reason}”). Check NUVIKWORK_MODEL_KEY in {file}.',
    zh: '{host} 拒绝访问（“{reason}”）。请检查 {file} 中的 NUVIKWORK_MODEL_KEY。',
  },
  'modelServer.unknownModel': {
    en: '{host} does not find the model (“{reason}”). Check NUVIKWORK_MODEL_NAME and NUVIKWORK_MODEL_URL in {file}. A server named there must speak the Messages API; Chat Completions is not enough.',
    zh: '{host} 找不到该模型（“{reason}”）。请检查 {file} 中的 NUVIKWORK_MODEL_NAME 和 NUVIKWORK_MODEL_URL。此处填写的服务必须支持 Messages API，仅支持 Chat Completions 是不够的。',
  },
  'modelServer.unreachable': {
    en: '{host} cannot be reached ({reason}). Check your network and proxy, and NUVIKWORK_MODEL_URL in {file}.',
    zh: '无法连接 {host}（{reason}）。请检查网络和代理，以及 {file} 中的 NUVIKWORK_MODEL_URL。',
  },

  'practiceModel.name': { en: 'Practice model', zh: '练习模型' },
  'practiceModel.introduction': {
    en: `Hello! I am the **practice model**. I follow a small script and understand nothing, but everything around me is real: the folder, the files and your approvals.

Good first steps:

- \`list the files here\` shows how I look into your folder
- \`write a report about this folder\` creates a file that opens beside this conversation
- \`run touch notes.txt\` shows how I ask before I run a command
- \`ask me something\` shows how I ask when something is unclear
- \`show a table\` shows how answers can look

{connect}`,
    zh: `您好！我是**练习模型**。我只会照着一个小脚本回答，并不理解内容，但我周围的一切都是真的：文件夹、文件和您的审批。

可以先试试：

- \`列出这里的文件\`：看看我如何查看您的文件夹
- \`写一份关于这个文件夹的报告\`：生成一个可在对话旁打开的文件
- \`运行 touch notes.txt\`：看看我如何在运行命令前征求同意
- \`问我一个问题\`：看看我在不清楚时如何提问
- \`展示表格\`：看看回答可以呈现的样子

{connect}`,
  },
  'practiceModel.connect': {
    en: '**For real work, connect a real model:** open the model menu below the message box, click **Add a model**, choose your provider and paste its API key. A model server on this computer is found by itself and needs no key.',
    zh: '**要处理实际工作，请连接真正的模型：**打开消息框下方的模型菜单，点击**添加模型**，选择提供商并粘贴其 API 密钥。本机上的模型服务器会自动找到，无需密钥。',
  },
  'practiceModel.note': {
    en: '*This was the practice model. To connect a real one, choose “Add a model” in the model menu.*',
    zh: '*以上来自练习模型。要连接真正的模型，请在模型菜单中选择“添加模型”。*',
  },
  'practiceModel.notUnderstood': {
    en: 'I am only the practice model, so I cannot answer that. Write `help` to see what I can do and how to connect a real model.',
    zh: '我只是练习模型，回答不了这个问题。输入“帮助”可以查看我会做什么，以及如何连接真正的模型。',
  },
  'practiceModel.toolMissing': {
    en: 'For this I would need the tool {tool}, which is not available in this conversation.',
    zh: '这需要工具 {tool}，但当前对话中没有它。',
  },
  'practiceModel.refused': {
    en: 'You said no, so I have not done it.',
    zh: '您没有同意，所以我没有执行。',
  },
  'practiceModel.toolFailed': {
    en: 'That did not work. The answer was:\n\n{result}',
    zh: '没有成功。返回的内容是：\n\n{result}',
  },
  'practiceModel.commandDone': {
    en: 'The command ran. Its output:\n\n{result}',
    zh: '命令已运行，输出如下：\n\n{result}',
  },
  'practiceModel.filesListed': {
    en: {
      one: 'This folder holds one file:\n\n{result}',
      other: 'This folder holds {count} files:\n\n{result}',
    },
    zh: '这个文件夹中有 {count} 个文件：\n\n{result}',
  },
  'practiceModel.folderEmpty': { en: 'This folder is empty.', zh: '这个文件夹是空的。' },
  'practiceModel.reportTitle': { en: 'Report about this folder', zh: '关于这个文件夹的报告' },
  'practiceModel.reportBody': {
    en: { one: 'The folder holds one file:', other: 'The folder holds {count} files:' },
    zh: '这个文件夹中有 {count} 个文件：',
  },
  'practiceModel.reportWritten': {
    en: 'The report is ready: `{file}`',
    zh: '报告已写好：`{file}`',
  },
  'practiceModel.sampleReport.step': { en: 'Write the sample report', zh: '写示例报告' },
  'practiceModel.sampleReport.file': { en: 'sample-report', zh: '示例报告' },
  'practiceModel.sampleReport.chart': {
    en: 'Revenue in k€|Q1|Q2|North|South|West|Online',
    zh: '收入（万元）|一季度|二季度|北区|南区|西区|线上',
  },
  'practiceModel.sampleReport': {
    en: `# Online orders carry the second quarter

This is a sample with invented figures. Revenue rose by **10%** to €643,000, and online orders account for most of it.

## Online orders grew by more than half

| Region | Q1 (k€) | Q2 (k€) | Change |
|---|--:|--:|--:|
| North | 190 | 206 | +8% |
| South | 138 | 146 | +6% |
| West | 181 | 170 | −6% |
| Online | 77 | 121 | +57% |

\`\`\`chart
{chart}
\`\`\`

## Next steps

- Find out why the west has more returns.
- Decide on two hires for online orders.`,
    zh: `# 线上订单带动第二季度增长

这是一份使用虚构数据的示例。收入增长 **10%**，达到 643 万元，主要来自线上订单。

## 线上订单增长超过一半

| 区域 | 一季度（万元） | 二季度（万元） | 变化 |
|---|--:|--:|--:|
| 北区 | 190 | 206 | +8% |
| 南区 | 138 | 146 | +6% |
| 西区 | 181 | 170 | −6% |
| 线上 | 77 | 121 | +57% |

\`\`\`chart
{chart}
\`\`\`

## 下一步

- 查明西区退货增加的原因。
- 决定是否为线上订单增加两名员工。`,
  },
  'practiceModel.question': { en: 'What shall we try next?', zh: '接下来试什么？' },
  'practiceModel.questionHeader': { en: 'Next step', zh: '下一步' },
  'practiceModel.optionReport': { en: 'A report', zh: '写报告' },
  'practiceModel.optionReportDetail': {
    en: 'Write a file about this folder',
    zh: '写一个关于这个文件夹的文件',
  },
  'practiceModel.optionNothing': { en: 'Nothing for now', zh: '暂时不用' },
  'practiceModel.optionNothingDetail': { en: 'End here', zh: '到此为止' },
  'practiceModel.answered': {
    en: 'Thank you. I was told:\n\n{result}',
    zh: '谢谢。我收到的回答是：\n\n{result}',
  },
  'practiceModel.thinking': {
    en: 'The person wants to see me think. I have no thoughts of my own, so I go through the steps: read the question, look for a fitting line in my script, and answer with it.',
    zh: '对方想看我思考。我没有自己的想法，只能按步骤来：读问题，在脚本里找合适的一行，然后用它回答。',
  },
  'practiceModel.thought': {
    en: 'I have thought about it. You can open my thoughts above this answer.',
    zh: '我想过了。可以在这条回答的上方展开查看思考过程。',
  },
  'practiceModel.markdown': {
    en: `## A little of everything

Text can be **bold**, *slanted* or \`code\`, and it can [link](https://example.com).

| Quarter | Revenue | Change |
| --- | ---: | ---: |
| First | 1,200 | +4% |
| Second | 1,310 | +9% |

1. First one thing
2. then another

- [x] done
- [ ] still open

> A quotation stands apart.

\`\`\`python
print("Hello from the practice model")
\`\`\`

And a formula: $E = mc^2$`,
    zh: `## 各种格式

文字可以**加粗**、*倾斜*或写成 \`代码\`，也可以带[链接](https://example.com)。

| 季度 | 收入 | 变化 |
| --- | ---: | ---: |
| 第一季度 | 1,200 | +4% |
| 第二季度 | 1,310 | +9% |

1. 先做一件事
2. 再做另一件

- [x] 已完成
- [ ] 未完成

> 引用单独成段。

\`\`\`python
print("练习模型向您问好")
\`\`\`

还有一个公式：$E = mc^2$`,
  },
  'practiceModel.slow': {
    en: 'I take my time with this answer, so that you can watch it grow, scroll while it does, or press the stop button. Nothing is lost if you do: what has been written stays. If you wait to the end, this is it.',
    zh: '这条回答我会慢慢写，您可以看着它变长，边写边滚动，也可以按下停止按钮。停止后什么都不会丢，已经写出的内容会保留。如果您一直等到最后，那么到这里就结束了。',
  },
  'practiceModel.failure': {
    en: 'The practice model failed with {status}, as you asked.',
    zh: '练习模型按您的要求以 {status} 失败。',
  },
} satisfies Texts;
