import { isRecord } from '../../../packages/shared/record.ts';
import { element } from '../../core/element.ts';
import { fmt } from '../../core/fmt.ts';
import { tell } from '../../core/phrases.ts';
import { useOf } from '../../platform/page-use.ts';
import type { Platform } from '../../platform/platform.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { get } from '../api.ts';
import { hosted } from './hosted-frame.ts';

/** Until then everybody has been at work. */
const TOLD_FOR_MS = 2 * 86_400_000;

/**
 * Says above the pages of the staff that the server's books were put back to an earlier day: what they entered is gone from there, and
 * only the owner's device lists it.
 */
export async function tellPutBack(platform: Pick<Platform, 'clock' | 'page' | 'timers'>): Promise<void> {
  const owner = businessOwner();
  const status = await get('/sync/status');
  // It pushes down what somebody may be tapping.
  await useOf(platform).untilPause();
  if (!owner.holds()) return;
  const at = isRecord(status) ? String(status.put_back_at) : '';
  const told = document.getElementById('putBack');
  if (told?.dataset.at === at) return;
  told?.remove();
  const moment = Date.parse(at);
  if (!(platform.clock.now() - moment < TOLD_FOR_MS)) return;
  const note = element('p', { id: 'putBack', class: 'note warn', role: 'status', 'data-at': at });
  tell(note, [
    'The books on the server were put back to an earlier state on {moment}. What was entered in between is missing. The owner’s device lists it under Sync & Backup: ask there before you enter anything again.',
    { moment: fmt.moment(new Date(moment).toISOString()) },
  ]);
  hosted('view')?.before(note);
}
