import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'dashboards.title': { en: 'Dashboards', zh: '经营看板' },
  'dashboards.one': { en: 'Dashboard', zh: '看板' },
  'dashboards.text': {
    en: 'Your numbers at a glance, drawn from your own files. Ask the agent for one, or start here.',
    zh: '从您自己的文件中提取数据，一目了然。可以让助手制作，也可以从这里开始。',
  },
  'dashboards.yours': { en: 'Your dashboards', zh: '您的看板' },
  'dashboards.start': { en: 'Start with', zh: '从模板开始' },
  'dashboards.more': { en: 'Show more', zh: '显示更多' },
  'dashboards.open': { en: 'Open the dashboard', zh: '打开看板' },
  'dashboards.gone': { en: 'This dashboard has been deleted.', zh: '该看板已被删除。' },
  'dashboards.unreadable': {
    en: 'The files of this dashboard cannot be read. Ask the agent to make it again.',
    zh: '无法读取此看板的文件，请让助手重新制作。',
  },
  'dashboards.updated': { en: 'Updated: {time}', zh: '更新时间：{time}' },
  'dashboards.options': { en: 'More actions', zh: '更多操作' },
  'dashboards.openTask': { en: 'Go to its conversation', zh: '前往所属对话' },
  'dashboards.rename': { en: 'Rename', zh: '重命名' },
  'dashboards.rename.title': { en: 'Rename the dashboard', zh: '重命名看板' },
  'dashboards.name': { en: 'Name', zh: '名称' },
  'dashboards.print': { en: 'Print', zh: '打印' },
  'dashboards.export': { en: 'Save as a web page', zh: '另存为网页' },
  'dashboards.exported': { en: 'Saved as {name}', zh: '已保存为 {name}' },
  'dashboards.delete': { en: 'Delete', zh: '删除' },
  'dashboards.delete.title': { en: 'Delete “{name}”?', zh: '删除“{name}”？' },
  'dashboards.delete.text': {
    en: 'It is no longer refreshed either. The files that it was made from are kept.',
    zh: '自动刷新也会停止。制作看板所用的文件会保留。',
  },
  'dashboards.refresh': { en: 'Refresh', zh: '刷新' },
  'dashboards.refresh.daily': { en: 'Refresh daily', zh: '每天刷新' },
  'dashboards.refresh.weekly': { en: 'Refresh weekly', zh: '每周刷新' },
  'dashboards.refresh.now': { en: 'Refresh now', zh: '立即刷新' },
  'dashboards.refresh.prompt': {
    en: 'Refresh the dashboard “{name}” with the data as it is now (id {id}).',
    zh: '请刷新看板“{name}”，使用当前数据（id {id} ）。',
  },
  'dashboards.refresh.pause': { en: 'Pause', zh: '暂停' },
  'dashboards.refresh.resume': { en: 'Resume', zh: '恢复' },
  'dashboards.refresh.remove': { en: 'Stop refreshing', zh: '停止自动刷新' },
  'dashboards.refresh.text': {
    en: 'The agent reads the data again and updates the dashboard, if this edition is open at that time.',
    zh: '如果届时应用处于此工作场景且已打开，助手会重新读取数据并更新看板。',
  },
  'dashboards.refresh.folder': {
    en: 'It works in the folder “{folder}”.',
    zh: '它在文件夹“{folder}”中工作。',
  },
  'dashboards.refresh.next': { en: 'Next refresh: {time}', zh: '下次刷新：{time}' },
  'dashboards.refresh.failed': { en: 'The last refresh failed', zh: '上次刷新失败' },
  'dashboards.refresh.missed': { en: 'The last refresh was missed', zh: '错过了上次刷新' },
  'dashboards.refresh.paused': { en: 'Refreshing is paused', zh: '自动刷新已暂停' },
  'dashboards.refresh.running': { en: 'Refreshing…', zh: '正在刷新…' },
  'dashboards.sample.sales': { en: 'Weekly sales', zh: '每周销售' },
  'dashboards.sample.sales.text': {
    en: 'From a folder of sales sheets: figures, trend, top products and late payers',
    zh: '来自销售表格文件夹：关键数字、趋势、畅销商品和逾期付款客户',
  },
  'dashboards.sample.sales.choose': {
    en: 'Choose the folder of sales sheets',
    zh: '选择销售表格所在的文件夹',
  },
  'dashboards.sample.sales.prompt': {
    en: `Make a dashboard “Weekly sales” of the sales sheets in this folder. Read all of them, also older ones, and say which you could not use.

- Figures: revenue of the last complete week, number of orders, average order and unpaid amount, each with its change from the week before.
- Trend: revenue by week, for up to 12 weeks.
- Top products: the 10 with the most revenue in that week.
- Late payers: a table with customer, invoice, amount, due date and days late, the latest first.

Leave out what the sheets do not hold.`,
    zh: `用此文件夹中的销售表格制作名为“每周销售”的看板。请读取所有表格（包括较早的），并说明哪些无法使用。

- 关键数字：最近一个完整周的销售额、订单数、平均订单金额和未付金额，并分别与前一周比较。
- 趋势：最多 12 周的每周销售额。
- 畅销商品：该周销售额最高的 10 种商品。
- 逾期付款客户：包含客户、发票、金额、到期日和逾期天数的表格，逾期最久的在前。

表格中没有的内容请省略。`,
  },
  'dashboards.sample.project': { en: 'Project status', zh: '项目状态' },
  'dashboards.sample.project.text': {
    en: 'From a task list: work by owner, overdue tasks and milestones',
    zh: '来自任务清单所在的文件夹：按负责人划分的工作、逾期事项和里程碑',
  },
  'dashboards.sample.project.choose': {
    en: 'Choose the folder of the task list',
    zh: '选择任务清单所在的文件夹',
  },
  'dashboards.sample.project.prompt': {
    en: `Make a dashboard “Project status” of the task list in this folder.

- Figures: share of the tasks that are done, open tasks, overdue tasks, and days until the next milestone.
- By owner: open and overdue tasks of each person, stacked.
- Progress: tasks done by week, if the list has dates for that.
- Overdue: a table with task, owner, due date and days late, the latest first.
- Milestones: a table with milestone, date and state, in the order of their dates.

Count a task without an owner as “Nobody”. Leave out what the list does not hold.`,
    zh: `用此文件夹中的任务清单制作名为“项目状态”的看板。

- 关键数字：已完成任务的比例、未完成任务数、逾期任务数，以及距下一个里程碑的天数。
- 按负责人：每个人未完成和逾期的任务，使用堆叠图。
- 进度：每周完成的任务数（如果清单中有相应日期）。
- 逾期事项：包含任务、负责人、到期日和逾期天数的表格，逾期最久的在前。
- 里程碑：包含里程碑、日期和状态的表格，按日期排序。

没有负责人的任务计为“无人负责”。清单中没有的内容请省略。`,
  },
  'dashboards.sample.week': { en: 'My week', zh: '我的一周' },
  'dashboards.sample.week.text': {
    en: 'From your mail and calendar: unanswered mail and meetings by day',
    zh: '来自已连接的邮箱和日历：等待回复的邮件，以及每天的会议',
  },
  'dashboards.sample.week.prompt': {
    en: `Make a dashboard “My week” from my mail and my calendar.

- Figures: mails that wait for my answer, meetings this week, hours in meetings, and the longest free time between 9:00 and 18:00 in the rest of the week.
- Meetings: hours by day, Monday to Friday.
- Waiting for my answer: a table with sender, subject, received and days waiting, for the mails of the last 14 days that ask me something and that I have not answered, the oldest first.
- Next meetings: a table with day, time, subject and people.

Only read; send and change nothing. If no mail or calendar is connected, tell me how to connect one, and make no dashboard.`,
    zh: `根据我的邮件和日历制作名为“我的一周”的看板。

- 关键数字：等待我回复的邮件数、本周会议数、会议时长，以及本周剩余时间内 9:00 至 18:00 之间最长的空闲时段。
- 会议：周一至周五每天的会议时长。
- 等待我回复：最近 14 天内向我提问而我尚未回复的邮件，表格包含发件人、主题、收到时间和等待天数，最早的在前。
- 接下来的会议：包含日期、时间、主题和参与者的表格。

只读取，不要发送或更改任何内容。如果尚未连接邮箱或日历，请告诉我如何连接，不要制作看板。`,
  },
  'chat.step.makeDashboard': { en: 'Made a dashboard', zh: '已制作看板' },
  'chat.step.makeDashboard.now': { en: 'Making a dashboard', zh: '正在制作看板' },
  'chat.step.makeDashboard.request': { en: 'Make a dashboard', zh: '制作看板' },
  'chat.step.updateDashboard': { en: 'Updated a dashboard', zh: '已更新看板' },
  'chat.step.updateDashboard.now': { en: 'Updating a dashboard', zh: '正在更新看板' },
  'chat.step.updateDashboard.request': { en: 'Update a dashboard', zh: '更新看板' },
  'chat.step.readDashboard': { en: 'Read a dashboard', zh: '已读取看板' },
  'chat.step.readDashboard.now': { en: 'Reading a dashboard', zh: '正在读取看板' },
  'chat.step.readDashboard.request': { en: 'Read a dashboard', zh: '读取看板' },
} satisfies Texts;

/** Only the main process uses these. */
export const mainTexts = {
  'dashboards.refresh.taskName': { en: 'Refresh “{name}”', zh: '刷新“{name}”' },
  'dashboards.refresh.change': {
    en: 'Change what each refresh of “{name}” does',
    zh: '更改每次刷新“{name}”时执行的操作',
  },
  'dashboards.refresh.message': {
    en: 'Refresh the business dashboard “{name}” (id {id}). Call profile_business_dashboard with the operation "refresh", and do what it answers. Nobody is there to answer questions. If data is missing or cannot be read, leave the dashboard as it is and say what is missing.',
    zh: '刷新经营看板“{name}”（id {id} ）。调用 profile_business_dashboard 的 "refresh" 操作，并按返回的说明执行。届时无人回答问题。如果数据缺失或无法读取，请保持看板不变，并说明缺少什么。',
  },
} satisfies Texts;
