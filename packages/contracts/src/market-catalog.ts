/** How the market shows its apps: nothing of it belongs to a package, so changing it needs no review. */
export interface MarketCatalog {
  version: 1;
  /** By `order`, then by id. The one called `other` is always among them. */
  categories: CatalogCategory[];
  tags: CatalogTag[];
  /** App ids in the order in which they are shown. */
  featured: string[];
  announcement: { text: string; enabled: boolean };
  /** By app id. */
  apps: Record<string, CatalogAppEntry>;
  /** ISO 8601; null until somebody changes something. */
  updatedAt: string | null;
}

export interface CatalogCategory {
  id: string;
  name: string;
  order: number;
}

export const TAG_COLORS = ['teal', 'blue', 'green', 'amber', 'violet', 'gray'] as const;

export type TagColor = (typeof TAG_COLORS)[number];

export interface CatalogTag {
  id: string;
  name: string;
  color: TagColor;
}

export interface CatalogAppEntry {
  categoryId?: string;
  tagIds?: string[];
  changelog?: string;
}

/** An app's place in the catalogue, resolved. */
export interface AppCatalogFields {
  category: { id: string; name: string };
  tags: CatalogTag[];
  featured: boolean;
  changelog: string;
}
