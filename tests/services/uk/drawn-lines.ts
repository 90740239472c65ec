import { createUKFields } from '../../../public/services/uk/fields.ts';
import type {
  PreparationRecord,
  PreparationTools,
  WorkingView,
} from '../../../public/services/uk/preparation-tools.ts';
import { preparationWords } from '../../../public/services/uk/workspace-words.ts';
import { fakePlatform } from '../../fakes/platform.ts';

/** What a view of tables and notes says, line by line, without a page. */
export function drawnLines(view: WorkingView, record: PreparationRecord): string[] {
  const lines: string[] = [];
  const { amount } = createUKFields(fakePlatform(), preparationWords('ct'), () => true);
  const tools = {
    amount,
    table: (_: unknown, caption: string, rows: readonly (readonly [string, unknown])[]) =>
      lines.push(`== ${caption}`, ...rows.map(([label, value]) => `${label}: ${value}`)),
    note: (_: unknown, text: string) => lines.push(text),
  };
  // An empty object will do as the element, because these tools ignore their first argument.
  view({} as HTMLElement, record, tools as unknown as PreparationTools);
  return lines;
}
