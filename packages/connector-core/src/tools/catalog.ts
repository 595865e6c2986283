/*
 * Loads a connector from a routes file and prints its capabilities in one of three forms. `--json`
 * dumps the summary and the items, `--model` prints the view a model gets, and without either a
 * table for people appears, with the configuration warnings below it. The text is put together as
 * arrays of lines and joined once for printing.
 */
import { type ModelView, modelView } from '../catalog.ts';
import { type Connector, createConnector } from '../connector.ts';
import { isWrite } from '../types.ts';
import { readOptions } from './options.ts';

const RULE = '═'.repeat(76);

/** Prints the capabilities of a routes file: for people, for a model or for programs. No endpoint is asked. */
export async function printCatalog(args: string[]): Promise<number> {
  const { values, flags } = readOptions(args, { values: ['routes'], flags: ['model', 'json', 'help'] });
  // Help is answered before the connector is created, so it works without a readable routes file.
  if (flags.help) {
    console.log('用法：davudov-catalog [--model] [--json] [--routes <file>]');
    return 0;
  }
  const connector = await createConnector({ routesPath: values.routes, strict: false });
  // JSON is tested first, so it wins when both flags are given.
  if (flags.json) {
    console.log(JSON.stringify({ summary: connector.describe(), catalog: connector.catalog().items }, null, 2));
  } else if (flags.model) {
    console.log(
      connector
        .catalog()
        .items.flatMap((item) => modelLines(modelView(item), item.mapped))
        .join('\n'),
    );
  } else {
    console.log(tableLines(connector).join('\n'));
  }
  return 0;
}

function modelLines(view: ModelView, mapped: boolean): string[] {
  // A star marks a required input and the type follows a colon: a required `id` of type string
  // becomes `id*:string`, an optional one without a type stays `id`.
  const inputs = view.inputs.map(({ name, required, type }) => name + (required ? '*' : '') + (type ? `:${type}` : ''));
  const lines = [
    `- ${view.id}（${view.title ?? ''}，${isWrite(view) ? '写' : '读'}）`,
    `  说明：${view.description ?? ''}`,
    `  入参：${inputs.join('、') || '（无）'}`,
  ];
  // An unmapped capability stays in the list and gets one more line that says a call will fail.
  return mapped ? lines : [...lines, '  状态：未映射路由（模型可见但调用会失败）'];
}

function tableLines(connector: Connector): string[] {
  const { routesFile, stats, writeFailoverPolicy, warnings } = connector.describe();
  const { declared, read, write, mapped, unmapped, routes } = stats;
  return [
    RULE,
    '能力目录（来源：routes.json —— 能力只声明语义，URL 全在路由表里）',
    RULE,
    `路由表    ${routesFile}`,
    `概览      能力 ${declared} 条（读 ${read} / 写 ${write}），已映射 ${mapped} 条，未映射 ${unmapped} 条，路由 ${routes} 条`,
    `写策略    ${writeFailoverPolicy}`,
    '',
    connector.renderCatalog(),
    ...(warnings.length > 0 ? ['', '配置告警：', ...warnings.map((warning) => `  - ${warning}`)] : []),
  ];
}
