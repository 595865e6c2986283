/*
 * Runs the real updater against a test release server, in temporary folders that outlast a single
 * updater. Successive starts are modelled by making new updaters over the same folder, so what one
 * leaves on disk is what the next one finds. Install requests and status messages are collected in
 * arrays shared by those updaters, which lets a test count them across starts.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import type { UpdateStatus } from '#contracts/updates';
import * as core from '#runtime/update-core';
import type { TestReleases } from '#tests/releases';
import { tempDir, until } from '#tests/support';
import type { InstallRequest } from '../update-install/request.ts';
import { createUpdater, type UpdaterOptions } from '../updater.ts';

/** A setup program that only has to arrive. */
export const setup = Buffer.concat([Buffer.from('MZ'), Buffer.alloc(300_000, 'setup')]);

/** An updater of version 1.0.0 in folders of its own; `again` is the next start of the client over the same ones. */
export function updaterIn(t: TestContext, releases: TestReleases, given: Partial<UpdaterOptions> = {}) {
  const folder = tempDir(t);
  const place = (...parts: string[]) => path.join(folder, ...parts);
  const { feed, downloadBase } = releases;
  fs.mkdirSync(place('root/config'), { recursive: true });
  fs.writeFileSync(place('root/config/update-trust.pem'), releases.trustKey);
  const requests: InstallRequest[] = [];
  const pushed: UpdateStatus[] = [];
  const again = (options: Partial<UpdaterOptions> = {}) => {
    // Later spreads win: `given` holds for each updater made here and overrides the defaults, and
    // `options` holds for this one start and overrides both.
    const updater = createUpdater({
      core,
      appVersion: '1.0.0',
      packaged: true,
      installDir: place('install'),
      userDataDir: place('user'),
      rootDir: place('root'),
      config: { feed: [feed], downloadBase },
      spawnInstall: (request) => requests.push(request),
      emit: (status) => pushed.push(status),
      ...given,
      ...options,
    });
    t.after(updater.stop);
    return updater;
  };
  const updates = (name: string) => place('user/updates', name);
  return {
    again,
    requests,
    pushed,
    trustKey: place('root/config/update-trust.pem'),
    read: (name: string) => JSON.parse(fs.readFileSync(updates(name), 'utf8')),
    // Takes a value and stores it as JSON, so the string 'x' becomes a valid JSON string and not a
    // broken file. The folder must exist already.
    write: (name: string, value: unknown) => fs.writeFileSync(updates(name), JSON.stringify(value)),
    has: (name: string) => fs.existsSync(updates(name)),
    log: () => fs.readFileSync(updates('update.log'), 'utf8'),
    /** One that has fetched the newest version. */
    async ready(options: Partial<UpdaterOptions> = {}) {
      const updater = again(options);
      await updater.init();
      await updater.check();
      await settled(updater);
      // Settling also covers a failed download, so the good end has to be checked separately.
      assert.equal(updater.getState().state, 'ready');
      return updater;
    },
  };
}

type Started = ReturnType<typeof createUpdater>;
/**
 * `available` counts as unsettled because it lies between the check and the download. An updater
 * that stays there, with no download following, does not settle.
 */
export const settled = (updater: Started) =>
  until('the download to end', () => !['checking', 'available', 'downloading'].includes(updater.getState().state));
