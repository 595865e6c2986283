import { http } from '@kit.NetworkKit';

// 现场按实际情况修改：能力接口地址、平台令牌（没有就留空）、设备编码。工程需声明权限 ohos.permission.INTERNET
const CAP_URL: string = 'http://127.0.0.1:18080/cap/invoke';
const PLATFORM_TOKEN: string = '';
const DEVICE: string = 'K0902QM-PDR-03-04';

interface Property {
  code?: string;
  value?: string | number | boolean | null;
}

interface PropertyData {
  properties?: Property[];
  data?: Property[];
}

interface CapabilityReply {
  code?: number;
  message?: string;
  data?: PropertyData;
}

interface CapabilityParams {
  deviceCode: string;
}

interface CapabilityRequest {
  capId: string;
  params: CapabilityParams;
}

@Entry
@Component
struct Index {
  @State device: string = DEVICE;
  @State runText: string = '—';
  @State levelText: string = '—';
  @State updatedAt: string = '—';

  aboutToAppear(): void {
    this.load();
  }

  async load(): Promise<void> {
    const request: http.HttpRequest = http.createHttp();
    try {
      const params: CapabilityParams = { deviceCode: this.device };
      const body: CapabilityRequest = { capId: 'device_get_properties', params: params };
      const reply: http.HttpResponse = await request.request(CAP_URL, {
        method: http.RequestMethod.POST,
        header: this.headers(),
        extraData: JSON.stringify(body),
        expectDataType: http.HttpDataType.STRING,
        connectTimeout: 10000,
        readTimeout: 10000
      });
      const answer: CapabilityReply = JSON.parse(reply.result as string) as CapabilityReply;
      if (reply.responseCode !== 200 || answer.code !== 0) {
        throw new Error(answer.message ?? 'HTTP ' + reply.responseCode.toString());
      }
      const properties: Property[] = answer.data?.properties ?? answer.data?.data ?? [];
      this.runText = this.pick(properties, ['StartStop', 'Run']);
      this.levelText = this.pick(properties, ['Level']);
      this.updatedAt = new Date().toLocaleTimeString();
    } catch (error) {
      this.runText = '取数失败';
      this.levelText = '—';
    } finally {
      request.destroy();
    }
  }

  headers(): Record<string, string> {
    const headers: Record<string, string> = {
      'content-type': 'application/json',
      'x-app-id': 'demo-app'
    };
    if (PLATFORM_TOKEN.length > 0) {
      headers['authorization'] = 'AppToken ' + PLATFORM_TOKEN;
    }
    return headers;
  }

  // 按关键字依次找属性；第一个匹配的没有值时，换下一个关键字
  pick(properties: Property[], words: string[]): string {
    for (const word of words) {
      const found: Property | undefined = properties.find((property: Property) =>
        (property.code ?? '').toLowerCase().includes(word.toLowerCase()));
      if (found !== undefined && found.value !== undefined && found.value !== null) {
        return found.value.toString();
      }
    }
    return '—';
  }

  build() {
    Column({ space: 16 }) {
      Text('水泵监控卡片')
        .fontSize(20)
        .fontWeight(FontWeight.Bold)
        .fontColor('#16211F')

      Row({ space: 12 }) {
        Column({ space: 4 }) {
          Text('运行')
            .fontSize(14)
            .fontColor('#5F6D69')
          Text(this.runText)
            .fontSize(22)
            .fontColor('#16211F')
        }
        .layoutWeight(1)
        .padding(12)
        .alignItems(HorizontalAlign.Start)
        .backgroundColor('#FFFFFF')
        .borderRadius(8)

        Column({ space: 4 }) {
          Text('水位')
            .fontSize(14)
            .fontColor('#5F6D69')
          Text(this.levelText)
            .fontSize(22)
            .fontColor('#16211F')
        }
        .layoutWeight(1)
        .padding(12)
        .alignItems(HorizontalAlign.Start)
        .backgroundColor('#FFFFFF')
        .borderRadius(8)
      }
      .width('100%')

      Text('更新：' + this.updatedAt)
        .fontSize(14)
        .fontColor('#5F6D69')

      Button('刷新')
        .backgroundColor('#007D73')
        .onClick(() => {
          this.load();
        })
    }
    .width('100%')
    .height('100%')
    .padding(20)
    .alignItems(HorizontalAlign.Start)
    .backgroundColor('#F4F7F6')
  }
}
