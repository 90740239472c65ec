/** A module of the business, as the server tells its switch. */
export interface ModuleRow {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly core: boolean;
  readonly enabled: boolean;
  readonly can_enable: boolean;
  readonly can_disable: boolean;
  /** Why it can't be switched on or off. */
  readonly enable_reason?: string | null;
  readonly disable_reason?: string | null;
  /** Module ids. */
  readonly dependencies: readonly string[];
}
