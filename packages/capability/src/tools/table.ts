/** A tool as the agent sees it. The schema tells the agent what to send; each tool checks for itself what it needs. */
export interface ToolEntry {
  /**
   * The name decides where a call goes: server.ts knows ask_user and the prefix app_, and looks
   * the others up in CAP_OF. DAVUDOV_TOOLS and the plugins' manifests use the same names, so a
   * rename has to reach them all.
   */
  name: string;
  /**
   * The model chooses a tool by this text, so a change of wording can change when the tool is
   * called.
   */
  description: string;
  /**
   * Goes out with tools/list. The server does not hold a call's arguments against it before
   * passing them on.
   */
  inputSchema: InputSchema;
}

interface InputSchema {
  type: 'object';
  /**
   * A property can hold a schema of its own, as the items of the options of ask_user do.
   */
  properties: Record<string, object>;
  /**
   * Left undefined when every property is optional; JSON.stringify then drops the key.
   */
  required?: string[];
  additionalProperties: false;
}

/**
 * Without a description the key is undefined and vanishes in the JSON, so text() is sent as
 * {"type":"string"}.
 */
const text = (description?: string) => ({ type: 'string', description });

/**
 * Serves for whole inputs and for nested objects. fields({}) describes a tool without arguments:
 * an object with no properties that admits no others.
 */
function fields(properties: Record<string, object>, required?: string[]): InputSchema {
  return { type: 'object', properties, required, additionalProperties: false };
}

const DEVICE_CODE = text('设备编码，例如 K0801AB-DUV-01-02');
/**
 * Shared by app_deliver and app_status, so that the model reads the same meaning of name in both.
 */
const APP_NAME = text('应用 id，即工作区 apps/<appId>/ 的目录名');

/** Every tool, in the order in which the agent sees them. */
export const TOOLS: readonly ToolEntry[] = [
  {
    name: 'device_list',
    description: '列出本站所有设备及其在线状态。用于回答"有哪些设备""哪台在线"。',
    inputSchema: fields({}),
  },
  {
    name: 'device_get_properties',
    description: '读取某台设备的实时属性（运行状态、故障、水位等）。回答"某设备现在什么状态"必须用它。',
    inputSchema: fields(
      {
        deviceCode: DEVICE_CODE,
        codes: { type: 'array', items: text(), description: '可选，只取这些属性 code' },
      },
      ['deviceCode'],
    ),
  },
  {
    name: 'device_get_attributes',
    description: '读取设备静态特性（基坑尺寸、额定参数、安装位置等基础信息）。',
    inputSchema: fields({ deviceCode: text() }, ['deviceCode']),
  },
  {
    name: 'device_get_operation_status',
    description: '读取设备运维状态（在线、控制抑制、事件抑制、检修挂牌）。',
    inputSchema: fields({ deviceCode: text() }, ['deviceCode']),
  },
  {
    name: 'device_set_property',
    description: '写设备属性（如启停泵）。会进入审批流程，不直接下发，返回 approval_required 时说明需要人工确认。',
    inputSchema: fields(
      {
        deviceCode: text(),
        code: text('属性 code，例如 APumpStartStopControl'),
        value: text('目标值（布尔或数值）'), // some model servers take no value without a type
      },
      ['deviceCode', 'code', 'value'],
    ),
  },
  {
    name: 'app_list',
    description:
      '列出工作区里的应用（名称、类型、文件数、最新修订、纳管版本）。回答"我做了哪些应用""这个应用现在什么状态"，以及动手前确认是否已有同功能应用（避免重复造应用）都用它。',
    inputSchema: fields({}),
  },
  {
    name: 'app_deliver',
    description:
      '把当前工作副本登记为一个修订版，summary 用一句话说清这版改了什么。生成或改完应用后必须调用，否则用户看不到成果。只登记修订，不等于发布。',
    inputSchema: fields(
      { name: APP_NAME, summary: text('一句话说清这一版改了什么，例如「新增水位趋势图与超限告警」') },
      ['name', 'summary'],
    ),
  },
  {
    name: 'app_status',
    description: '查某个应用的纳管版本与最新修订。回答"这个应用纳管了吗""现在发布到哪一版"用它；未纳管时会明确说明。',
    inputSchema: fields({ name: APP_NAME }, ['name']),
  },
  {
    name: 'ask_user',
    description:
      '需要用户拍板时必须用它，**不要**把问题写成一段文字然后干等。三种时机：① 让用户在若干方案/取值里选一个；② 确认有副作用的写操作（启停设备、改属性、覆盖文件、发布）；③ 缺少不补齐就没法继续的关键信息（设备编码、应用名、部署形态）。' +
      '调用后面板会出现在对话底部，用户的选择会作为工具结果返回给你，你再继续。等待期间任务保持运行，用户可以切走再回来回答。返回"已跳过/已失效/超时"时按最合理默认继续，并说明你的假设。',
    inputSchema: fields(
      {
        header: text('一行场景标签，例如「起点」「确认执行」「还差一个信息」。'),
        question: text('一句话说清要让用户决定什么；背景别塞进题干，放 description 里。'),
        options: {
          type: 'array',
          description: '2–4 个互斥选项，按推荐顺序排（第一个就是推荐项）。用户也可以自己打字。',
          items: fields(
            {
              label: text('选项短名，例如「已有泵站可视化代码」'),
              description: text('这个选项意味着什么 / 选了会怎样'),
              value: text('可选：给机器读的值，默认用 label'),
            },
            ['label'],
          ),
        },
        allowFreeText: { type: 'boolean', description: '是否允许用户自由输入（默认 true）' },
        multiSelect: { type: 'boolean', description: '是否允许多选（默认 false，单选）' },
        timeoutSeconds: { type: 'number', description: '最多等多久（默认 600 秒，上限 600）' },
      },
      ['question'],
    ),
  },
];
