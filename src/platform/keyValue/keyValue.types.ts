/** As the phone offers it: everything lies there in the clear. */
export interface PlainKeyValueStore {
  /** Null when nothing is stored; a failing store rejects. */
  getItem(key: string): Promise<string | null>;
  setItem(key: string, value: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  multiRemove(keys: readonly string[]): Promise<void>;
  getAllKeys(): Promise<string[]>;
  /**
   * Reads, changes and writes one key while no other update of that key runs.
   * Answering null removes the key; answering the text it was given writes nothing.
   */
  update(
    key: string,
    change: (current: string | null) => string | null | Promise<string | null>,
  ): Promise<string | null>;
}

export interface StoreOfLists extends PlainKeyValueStore {
  /**
   * Stores a list, given the JSON of each of its members, and is read as if `setItem` had stored the whole. Of a long list
   * only what has changed is written.
   */
  setList(key: string, members: readonly string[]): Promise<void>;
}

export interface KeyValueStore extends StoreOfLists {
  /**
   * Encrypts what lies under these keys, and from now on what is written there. Reading stays as it was, also once other
   * keys are named: then a text is in the clear again as soon as it is written anew, but for the members of lists, and the
   * records under keys, that lay sealed in it.
   */
  sealWhere(isPrivate: (key: string) => boolean): Promise<void>;
}
