import { isCalendarDay } from '../../packages/shared/calendar-day.ts';
import { isRecord } from '../../packages/shared/record.ts';
import {
  type Check,
  type Fields,
  type FieldsRead,
  isBoolean,
  isCount,
  isFilledText,
  isIdentityText,
  isList,
  isOneOf,
  isText,
  must,
  readFields,
  readRows,
  refuse,
} from './answers/answer-reading.ts';
import { isDocumentId } from './document-identity.ts';

/** A service's key to the business, without the key itself. */
export type ServiceCredential = { id: string } & FieldsRead<typeof CREDENTIAL>;

/** Where the business's events are sent. */
export interface WebhookEndpoint {
  id: string;
  /** Without query and sign-in, which may hold secrets. */
  address: string;
  description: string;
  /** Empty for every event. */
  event_types: string[];
  active: boolean;
  payload_mode: 'identity' | 'full';
  created_at: string;
}

/** One event on its way to an endpoint. */
export interface WebhookDelivery {
  id: string;
  endpoint_id: string;
  event_type: string;
  status: 'pending' | 'processing' | 'failed' | 'delivered';
  attempts: number;
  created_at: string;
  delivered_at: string | null;
  next_attempt_at: string | null;
  last_status_code: number | null;
  /** The text of the error stays on the server. */
  has_error: boolean;
}

/** Counters; null where the server doesn't know. */
export interface IntegrationHealth {
  webhooks: FieldsRead<typeof HEALTH.webhooks>;
  credentials: FieldsRead<typeof HEALTH.credentials>;
}

const INSTANT = /^(\d{4}-\d{2}-\d{2})T\d{2}:\d{2}:\d{2}(?:\.\d{1,3})?(?:Z|[+-]\d{2}:\d{2})$/;
const CREDENTIAL_NAME = /secret|token|api.?key/i;

const record = must(isRecord, 'Integration response is unavailable');
const text = must(isText, 'Integration text is unavailable');
const identity: Check<string> = (value) => must(isDocumentId, 'Integration identity is invalid')(text(value));
const instant: Check<string> = (value) => integrationTime(value);
const instantOrNull: Check<string | null> = (value) => integrationTime(value, true);
const labels = must(isLabels, 'Integration permissions are unavailable');
const counter = must(isCounter, 'Integration counter is unavailable');

const CREDENTIAL = {
  name: text,
  scopes: labels,
  created_at: instant,
  expires_at: instant,
  revoked_at: instantOrNull,
};

const ENDPOINT = {
  url: readAddress,
  description: (value: unknown) => (value === null ? '' : text(value)),
  event_types: labels,
  created_at: instant,
};

const DELIVERY = {
  endpoint_id: identity,
  event_type: text,
  created_at: instant,
  next_attempt_at: instantOrNull,
};

const isPayloadMode = isOneOf('identity', 'full');
const isDeliveryStatus = isOneOf('pending', 'processing', 'failed', 'delivered');

const HEALTH = {
  webhooks: {
    active_endpoints: counter,
    active_full_payload_endpoints: counter,
    pending: counter,
    due: counter,
    processing: counter,
    expired_leases: counter,
    failed: counter,
    delivered: counter,
  },
  credentials: {
    unrevoked_unexpired: counter,
    expires_within_7_days: counter,
    expired: counter,
    revoked: counter,
  },
};

/** The instant as written. Null passes only where there may be none. */
export function integrationTime(value: unknown, isOptional?: false): string;
export function integrationTime(value: unknown, isOptional: boolean): string | null;
export function integrationTime(value: unknown, isOptional = false): string | null {
  if (isOptional && value === null) return null;
  const time = text(value);
  const isReal = isCalendarDay(INSTANT.exec(time)?.[1]) && !Number.isNaN(Date.parse(time));
  return isReal ? time : refuse('Integration time is invalid');
}

export function readCredentials(answer: unknown): ServiceCredential[] {
  return readList(answer, (id, row) => ({ id, ...readFields(row, CREDENTIAL) }));
}

export function readEndpoints(answer: unknown): WebhookEndpoint[] {
  return readList(answer, (id, row) => {
    const { active } = row;
    const payload_mode = isBoolean(active) && text(row.payload_mode);
    if (!isBoolean(active) || !isPayloadMode(payload_mode)) return refuse('Webhook status is unavailable');
    const { url, ...endpoint } = readFields(row, ENDPOINT);
    return { id, address: url, ...endpoint, active, payload_mode };
  });
}

export function readDeliveries(answer: unknown): WebhookDelivery[] {
  return readList(answer, (id, row) => {
    const { attempts, last_status_code: code } = row;
    const status = text(row.status);
    if (!isDeliveryStatus(status) || !isCount(attempts)) return refuse('Webhook delivery state is invalid');
    const { delivered_at } = readFields(row, { delivered_at: instantOrNull });
    if (status === 'delivered' && !delivered_at) refuse('Webhook delivery confirmation is unavailable');
    return {
      id,
      status,
      attempts,
      delivered_at,
      ...readFields(row, DELIVERY),
      last_status_code: isCount(code) && code >= 100 && code <= 599 ? code : null,
      has_error: isFilledText(row.last_error),
    };
  });
}

export function readIntegrationHealth(answer: unknown): IntegrationHealth {
  const health = record(answer);
  if (health.schema_version !== 1) refuse('Integration health version is unavailable');
  return readFields(health, {
    webhooks: (group) => readFields(record(group), HEALTH.webhooks),
    credentials: (group) => readFields(record(group), HEALTH.credentials),
  });
}

/** Refuses the whole list when a row repeats an id or carries anything named like a credential. */
function readList<Row>(answer: unknown, read: (id: string, row: Fields) => Row): Row[] {
  return readRows(must(isList, 'Integration list is unavailable')(answer), (value, isNew) => {
    const row = record(value);
    const { id } = readFields(row, { id: identity });
    if (!isNew(id) || Object.keys(row).some((name) => CREDENTIAL_NAME.test(name))) {
      refuse('Integration list contains unexpected identity or credential data');
    }
    return read(id, row);
  });
}

function readAddress(value: unknown): string {
  const { protocol, origin, pathname } = parseAddress(text(value)) ?? {};
  return protocol === 'https:' || protocol === 'http:' ? `${origin}${pathname}` : refuse('Webhook address is invalid');
}

function parseAddress(address: string): URL | undefined {
  try {
    return new URL(address);
  } catch {
    return undefined;
  }
}

function isLabels(value: unknown): value is string[] {
  return isList(value) && value.every(isIdentityText);
}

function isCounter(value: unknown): value is number | null {
  return value === null || isCount(value);
}
