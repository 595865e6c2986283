/** What the tabs know of the app in the drawer. */
export interface OpenApp {
  readonly appId: string;
  /** Empty until its overview came. */
  name: string;
  /** A version whose review the address asks for; empty for none. */
  review: string;
  readonly open: boolean;
  /** Something is different now that the list behind the drawer shows too. */
  changed(): Promise<void>;
}

export interface Tab {
  /** Asks anew, whenever somebody comes to it. */
  load(): Promise<void>;
  draw(): unknown;
}
