/*
 * Runs the regression script as a whole against a gateway with simulated systems, then against the
 * same gateway with one route spoilt at a time. The spoiling is done by a small proxy that answers
 * the chosen route itself and passes everything else on. Thus the test shows both that a sound
 * gateway passes and that a fault is reported under the right name.
 */
import assert from 'node:assert/strict';
import { type RequestListener, request } from 'node:http';
import { test } from 'node:test';
import { replyJson } from '#server';
import { startGateway } from '#tests/gateway';
import { serve } from '#tests/support';
import { runScript } from '../lib/run.fixture.ts';

test('the regression passes against a gateway with the simulated systems, and names what broke', async (t) => {
  const gateway = await startGateway(t, { SIM_ENABLED: '1' });
  const whole = await runScript('integration.ts', [gateway.url]);
  assert.deepEqual([whole.code, whole.failed], [0, []], whole.output.join('\n'));
  // The number pins the path taken: 18 checks outside video and 10 within it, which needs an HLS
  // stream. A JPEG stream would give 27. Adding a check means raising it.
  assert.ok(whole.output.includes('结果：28 通过，0 失败'));

  const data = { code: 0, message: 'success', data: {} };
  // Each case must fail exactly one check. A refused plan yields no instance id and a missing
  // camera no address, so the checks that depend on them are skipped. The refused plan carries
  // code 0 beside its errorCode, so code alone must not count as success.
  const cases: [string, RegExp, object, string[]][] = [
    ['writes are lost', /properties\/set$/, data, ['写后属性回显（写入生效）']],
    ['held devices are started', /control-suppression\/set$/, data, ['抑制中调用被拒（业务错误码）']],
    ['a plan is refused', /plan\/start$/, { code: 0, errorCode: 1008, errorMessage: 'plan_disabled' }, ['预案可启动']],
    ['no camera answers', /stream\/sign/, { code: 404, message: 'no_route' }, ['签名接口返回 MJPEG 地址']],
  ];
  for (const [name, broken, instead, expected] of cases) {
    const damaged = await serve(t, without(gateway.url, broken, instead));
    const { code, output, failed } = await runScript('integration.ts', [damaged]);
    assert.deepEqual([code, failed], [1, expected], `${name}:\n${output.join('\n')}`);
    assert.ok(output.includes(`失败项：${expected.join('、')}`), name);
  }
});

/** The same gateway, of which one route answers something else. */
function without(gateway: string, broken: RegExp, instead: object): RequestListener {
  return (req, res) => {
    if (broken.test(req.url!)) return replyJson(res, 200, instead);
    const onward = request(gateway + req.url, { method: req.method, headers: req.headers }, (reply) => {
      res.writeHead(reply.statusCode!, reply.headers);
      reply.pipe(res);
    });
    // Event and MJPEG streams do not end by themselves; when the script hangs up, the request to
    // the gateway has to go as well.
    res.on('close', () => onward.destroy());
    // Without a listener an error of the onward request would be thrown in the test process; here
    // it just cuts off the reply.
    req.pipe(onward.on('error', () => res.destroy()));
  };
}
